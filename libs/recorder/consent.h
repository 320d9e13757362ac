#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace sorvek::recorder {

enum class MicrophoneConsent : std::uint8_t { Allowed, Denied, Undetermined };

// Reads one text of the system's settings: root ("HKEY_LOCAL_MACHINE"), key path, value name.
using ReadSystemValue
    = std::function<std::optional<std::string>(std::string_view root, std::string_view key, std::string_view name)>;

// Whether the user's privacy switches let desktop programs hear the microphone. One switch on "Deny" is enough to deny,
// and only all three on "Allow" allow. Reads the switches anew at each call.
MicrophoneConsent microphone_consent(ReadSystemValue const&);

}
