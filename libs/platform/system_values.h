#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace sorvek {

// Switches that some systems keep in a registry: whether programs may use the microphone, for one. Where a desktop has
// none, a file in the data folder stands in, which is missing unless somebody writes it:
//
//     system-values.json: {"HKEY_CURRENT_USER\\Software\\…\\microphone": {"Value": "Deny"}}
//
//     system_value("HKEY_CURRENT_USER", "Software\\…\\microphone", "Value") == "Deny"
//
// Reads it anew at each call. Any thread.
std::optional<std::string> system_value(std::string_view root, std::string_view key, std::string_view name);

}
