#pragma once
#include "libs/base/log_filter.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>

namespace sorvek {

// The first steps of a process, in this order. All but the last change the environment: no thread may read that yet.
//
//     prepare_environment();
//     auto console_log = decide_start_values();
//     Shell shell;
//     prepare_desktop_environment();                                                         // only for windows
//     auto const logging = start_logging(shell, std::move(console_log), args.is_headless()); // logging.h

// Keeps Vulkan's implicit layers, such as other programs' overlays, out of this process and its children, unless
// TARVO_KEEP_VULKAN_IMPLICIT_LAYERS is set. The speech worker needs no other step.
void prepare_environment();
std::string vulkan_layer_policy(); // What came of that, for the log.
// Tells GTK and WebKit, here and in their own processes, how to work with this program. Gives the variables that it has
// set, with the user's own values if there were any: those are for other programs. Reads a file in the user's home.
using ReplacedVariables = std::map<std::string, std::optional<std::string>>;
ReplacedVariables const& prepare_desktop_environment();
// Whether a variable is set to anything but nothing, "0", "no", "off" and "false".
bool is_env_truthy(char const* variable);

// Keeps HF_HOME as it was, decides on portable mode, and reads what the console shows of the log. A developer's program
// may name the data folder: that counts as portable mode.
ConsoleLogFilter decide_start_values(std::optional<std::filesystem::path> const& data_folder = {});
// HF_HOME when the process began: portable mode replaces it.
std::optional<std::string> const& original_hf_home();

}
