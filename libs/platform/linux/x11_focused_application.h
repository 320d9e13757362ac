#pragma once
#include "libs/platform/focused_application.h"

namespace sorvek {

std::optional<std::string> x11_focused_application();

}
