#pragma once
#include "libs/platform/system_values.h"

#include <cstdint>
#include <functional>

namespace sorvek::recorder {

enum class MicrophoneConsent : std::uint8_t { Allowed, Denied, Undetermined };

// Whether the user's privacy switches let desktop programs hear the microphone. One switch on "Deny" is enough to deny,
// and only all three on "Allow" allow. Reads the switches anew at each call.
using ReadSystemValue
    = std::function<std::optional<std::string>(std::string_view root, std::string_view key, std::string_view name)>;
MicrophoneConsent microphone_consent(ReadSystemValue const& read = system_value);

}
