#pragma once
#include "libs/platform/system_values.h"

#include <cstdint>
#include <functional>

namespace sorvek::recorder {

using ReadSystemValue
    = std::function<std::optional<std::string>(std::string_view root, std::string_view key, std::string_view name)>;

// The user's privacy switches, read anew at each call: "Allow", "Deny", or nothing.
struct MicrophoneSwitches {
    std::optional<std::string> device;      // for the whole machine
    std::optional<std::string> app;         // for this user
    std::optional<std::string> desktop_app; // for this user's desktop programs
};
MicrophoneSwitches read_microphone_switches(ReadSystemValue const& read = system_value);

enum class MicrophoneConsent : std::uint8_t { Allowed, Denied, Undetermined };

// Whether a microphone that went away may have been denied. One switch on "Deny" is enough for that, and only all three
// on "Allow" allow.
MicrophoneConsent microphone_consent(ReadSystemValue const& read = system_value);

}
