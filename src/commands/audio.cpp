#include "src/commands/audio.h"

#include "libs/base/text.h"
#include "libs/platform/system_values.h"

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

static PermissionAccess read_access(std::string_view root, std::string_view below = {})
{
    auto key = std::string {
        R"(Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)"
    };
    auto const value = to_ascii_lower(system_value(root, key.append(below), "Value").value_or(""));
    if (value == "allow")
        return PermissionAccess::Allowed;
    return value == "deny" ? PermissionAccess::Denied : PermissionAccess::Unknown;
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
    auto const device = read_access("HKEY_LOCAL_MACHINE");
    auto const app = read_access("HKEY_CURRENT_USER");
    auto const desktop_app = read_access("HKEY_CURRENT_USER", R"(\NonPackaged)");
    return { true, overall_access(device, app, desktop_app), device, app, desktop_app };
}

}
