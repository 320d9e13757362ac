#pragma once
#include "libs/platform/clipboard.h"

namespace sorvek {

// Fails with Unavailable where there is no X server.
Result<std::shared_ptr<Clipboard>> open_x11_clipboard();

}
