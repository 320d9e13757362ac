#pragma once
#include "libs/base/error.h"

#include <filesystem>

namespace sorvek {

// Whether the desktop starts the program when the user logs in.
Result<> set_autostart(std::filesystem::path const& program, bool enabled);

// The same for this program. A failure is logged: the user's setting holds all the same.
void apply_autostart_setting(bool enabled);

}
