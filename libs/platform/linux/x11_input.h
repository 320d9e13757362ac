#pragma once
#include "libs/platform/input.h"

namespace sorvek {

// Reaches X11 applications only. Fails with Unavailable where the X server takes no keys from programs.
Result<std::shared_ptr<InputSimulator>> create_x11_input_simulator();

}
