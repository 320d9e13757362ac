#include "libs/recorder/consent.h"

#include <algorithm>
#include <array>

namespace sorvek::recorder {

MicrophoneConsent microphone_consent(ReadSystemValue const& read)
{
    constexpr std::string_view store
        = R"(Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)";
    std::array const switches {
        read("HKEY_LOCAL_MACHINE", store, "Value"),
        read("HKEY_CURRENT_USER", store, "Value"),
        read("HKEY_CURRENT_USER", std::string { store } + R"(\NonPackaged)", "Value"),
    };
    if (std::ranges::count(switches, "Deny") > 0)
        return MicrophoneConsent::Denied;
    auto const allowing = std::ranges::count(switches, "Allow");
    return allowing == std::ssize(switches) ? MicrophoneConsent::Allowed : MicrophoneConsent::Undetermined;
}

}
