#include "src/commands/audio.h"

#include "libs/base/text.h"
#include "libs/recorder/consent.h"

namespace sorvek {

template<>
Type const& type_of<AudioDevice>()
{
    static constexpr Field fields[] = {
        field<&AudioDevice::index>("index", ""),
        field<&AudioDevice::name>("name", ""),
        field<&AudioDevice::is_default>("is_default", ""),
    };
    static constexpr Type type = record<AudioDevice>("AudioDevice", "", fields);
    return type;
}

template<>
Type const& type_of<PermissionAccess>()
{
    static constexpr EnumName names[] = {
        { "allowed", PermissionAccess::Allowed },
        { "denied", PermissionAccess::Denied },
        { "unknown", PermissionAccess::Unknown },
    };
    static constexpr Type type = enumeration<PermissionAccess>("PermissionAccess", "", names);
    return type;
}

template<>
Type const& type_of<WindowsMicrophonePermissionStatus>()
{
    using Status = WindowsMicrophonePermissionStatus;
    static constexpr Field fields[] = {
        field<&Status::supported>("supported", ""),
        field<&Status::overall_access>("overall_access", ""),
        field<&Status::device_access>("device_access", ""),
        field<&Status::app_access>("app_access", ""),
        field<&Status::desktop_app_access>("desktop_app_access", ""),
    };
    static constexpr Type type = record<Status>("WindowsMicrophonePermissionStatus", "", fields);
    return type;
}

template<>
Type const& type_of<CustomSounds>()
{
    static constexpr Field fields[] = {
        field<&CustomSounds::start>("start", ""),
        field<&CustomSounds::stop>("stop", ""),
    };
    static constexpr Type type = record<CustomSounds>("CustomSounds", "", fields);
    return type;
}

static PermissionAccess access_of(std::optional<std::string> const& value)
{
    auto const text = to_ascii_lower(value.value_or(""));
    if (text == "allow")
        return PermissionAccess::Allowed;
    return text == "deny" ? PermissionAccess::Denied : PermissionAccess::Unknown;
}

PermissionAccess overall_access(PermissionAccess device, PermissionAccess app, PermissionAccess desktop_app)
{
    using enum PermissionAccess;
    if (device == Denied)
        return Denied;
    if (desktop_app != Unknown) // Sorvek is a desktop program: this switch says more than the general one.
        return desktop_app;
    if (app == Denied)
        return Denied;
    return device == Unknown || app == Unknown ? Unknown : Allowed;
}

WindowsMicrophonePermissionStatus get_windows_microphone_permission_status()
{
    auto const switches = recorder::read_microphone_switches();
    auto const device = access_of(switches.device);
    auto const app = access_of(switches.app);
    auto const desktop_app = access_of(switches.desktop_app);
    return { true, overall_access(device, app, desktop_app), device, app, desktop_app };
}

}
