#pragma once
#include <filesystem>
#include <optional>

namespace sorvek {

// Portable mode keeps all files of the program in the folder `Data` beside it. A file `portable` there asks for it.

// Decides by what lies in the program's folder, and gives `Data` in portable mode. It then makes the folder, points
// HF_HOME into it and says so on standard error: call it before the first thread and before there is a log.
// A marker from older versions, which is empty, counts only where `Data` is already there, and is renewed.
std::optional<std::filesystem::path> detect_portable_mode(std::filesystem::path const& program_folder);

// Makes this folder the home of all files, as above. False if it isn't there and can't be made.
bool enter_portable_mode(std::filesystem::path const& data);

// Nothing switches them on: this build has no updates to look for.
constexpr bool UPDATE_CHECKS_LOCKED = true;

}
