#include "libs/recorder/consent.h"

#include <algorithm>
#include <array>

namespace sorvek::recorder {

MicrophoneSwitches read_microphone_switches(ReadSystemValue const& read)
{
    constexpr std::string_view store
        = R"(Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)";
    return {
        .device = read("HKEY_LOCAL_MACHINE", store, "Value"),
        .app = read("HKEY_CURRENT_USER", store, "Value"),
        .desktop_app = read("HKEY_CURRENT_USER", std::string { store } + R"(\NonPackaged)", "Value"),
    };
}

MicrophoneConsent microphone_consent(ReadSystemValue const& read)
{
    auto const [device, app, desktop_app] = read_microphone_switches(read);
    std::array const switches { device, app, desktop_app };
    if (std::ranges::count(switches, "Deny") > 0)
        return MicrophoneConsent::Denied;
    auto const allowing = std::ranges::count(switches, "Allow");
    return allowing == std::ssize(switches) ? MicrophoneConsent::Allowed : MicrophoneConsent::Undetermined;
}

}
