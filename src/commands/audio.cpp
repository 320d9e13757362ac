#include "src/commands/audio.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/recorder/backend.h"
#include "libs/recorder/consent.h"
#include "src/recording/audio_feedback.h"

#include <algorithm>

namespace sorvek {

static constexpr std::chrono::seconds list_limit { 3 };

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

static Result<std::vector<recorder::InputDevice>> list_microphones()
{
    auto devices = recorder::list_input_devices();
    if (!devices)
        return fail(fmt::format("Failed to list audio devices: {}", recorder_error_for_user(devices.error())));
    return std::move(*devices);
}

Result<std::vector<AudioDevice>> get_available_microphones()
{
    auto devices = list_microphones();
    if (!devices)
        return std::unexpected(devices.error());
    std::vector<AudioDevice> listed { { "default", "Default", true } };
    for (auto& device : *devices)
        if (!device.is_monitor)
            listed.push_back({ std::move(device.id), std::move(device.name) });
    return listed;
}

Result<std::vector<AudioDevice>> get_available_output_devices()
{
    auto endpoints = system_audio().endpoints(Clock::in(list_limit));
    if (!endpoints)
        return fail(fmt::format("Failed to list output devices: {}", audio_failure_reason(endpoints.error())));
    std::vector<AudioDevice> listed { { "default", "Default", true } };
    for (auto& endpoint : *endpoints)
        if (endpoint.flow == AudioFlow::Output)
            listed.push_back(
                { std::to_string(listed.size() - 1), endpoint.name.empty() ? "Unknown" : std::move(endpoint.name) });
    return listed;
}

Result<std::uint16_t> get_microphone_channels(std::string device_name)
{
    auto const devices = list_microphones();
    if (!devices)
        return std::unexpected(devices.error());
    bool const is_default = to_ascii_lower(device_name) == "default";
    auto const found = std::ranges::find_if(
        *devices, [&](auto const& device) { return is_default ? device.is_default : device.name == device_name; });
    return found == devices->end() ? 1 : found->channels.value_or(1);
}

static Result<> or_failed_to_update(std::string_view what, Result<> const& changed)
{
    if (!changed)
        return fail(fmt::format("Failed to update {}: {}", what, changed.error().message));
    return {};
}

Result<> update_microphone_mode(Shell& shell, State<AudioRecordingManager> audio, bool always_on)
{
    auto changed = or_failed_to_update("microphone mode",
        audio->apply_microphone_mode(always_on ? MicrophoneMode::AlwaysOn : MicrophoneMode::OnDemand));
    if (changed)
        update_settings(shell, [&](AppSettings& settings) { settings.always_on_microphone = always_on; });
    return changed;
}

Result<> set_selected_microphone(Shell& shell, State<AudioRecordingManager> audio, std::string device_name)
{
    (void)choose_device<&AppSettings::selected_microphone>(shell, std::move(device_name));
    return or_failed_to_update("selected device", audio->apply_selected_microphone());
}

Result<> set_selected_channel(Shell& shell, State<AudioRecordingManager> audio, std::optional<std::uint16_t> channel)
{
    auto changed = or_failed_to_update("channel selection", audio->set_channel(channel));
    if (changed)
        update_settings(shell, [&](AppSettings& settings) { settings.selected_channel = channel; });
    return changed;
}

Result<> change_airpods_mode_setting(Shell& shell, State<AudioRecordingManager> audio, bool enabled)
{
    auto changed = or_failed_to_update("AirPods mode", audio->set_airpods_mode(enabled));
    if (changed)
        update_settings(shell, [&](AppSettings& settings) { settings.airpods_mode = enabled; });
    return changed;
}

void play_test_sound(Shell& shell, std::string sound_type)
{
    if (sound_type != "start" && sound_type != "stop")
        return log_warn("tarvo_app_lib::commands::audio", "Unknown sound type: {}", sound_type);
    auto const sound = sound_type == "stop" ? FeedbackSound::Stop : FeedbackSound::Start;
    if (auto const path = resolve_feedback_sound_path(load_settings(shell).sound_theme, sound))
        play_sound(shell, *path);
}

CustomSounds check_custom_sounds()
{
    auto const exists = [](FeedbackSound sound) {
        auto const path = resolve_feedback_sound_path(SoundTheme::Custom, sound);
        std::error_code error; // What can't be looked at can't be played.
        return path && std::filesystem::exists(*path, error);
    };
    return { exists(FeedbackSound::Start), exists(FeedbackSound::Stop) };
}

Result<> open_microphone_privacy_settings()
{
    return fail(
        Error::Kind::Unavailable, "Failed to open Windows microphone privacy settings: this desktop has no such page");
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
