#pragma once
#include "libs/platform/focused_application.h"

namespace sorvek {

std::optional<FocusedApplication> find_focused_application();

}
