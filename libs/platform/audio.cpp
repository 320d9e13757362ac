#include "libs/platform/audio.h"

#include "libs/platform/audio_names.h"

#include <utility>

#include <fmt/format.h>

namespace sorvek {

std::optional<std::string> audio_failure_sentence(AudioFailure failure)
{
    switch (failure) {
    case AudioFailure::Unexpected:
        return "The sound system reported an error.";
    case AudioFailure::AccessDenied:
        return "Access is denied.";
    case AudioFailure::TimedOut:
        return fmt::format("No answer came from {}.", audio_names.service);
    case AudioFailure::UnsupportedFormat:
        return "The device does not support this format.";
    default:
        return {};
    }
}

std::optional<std::string> audio_failure_reason(AudioFailure failure)
{
    auto const named = [&](std::string const& reason, std::string_view name) {
        return fmt::format("{} ({}, 0x{:08X})", reason, name, static_cast<std::uint32_t>(failure));
    };
    switch (failure) {
    case AudioFailure::NotFound:
        return named(fmt::format("the audio endpoint is gone ({} restarted?)", audio_names.service), "ERROR_NOT_FOUND");
    case AudioFailure::DeviceInvalidated:
        return named("the device was removed or disabled", "AUDCLNT_E_DEVICE_INVALIDATED");
    case AudioFailure::DeviceInUse:
        return named("another application has exclusive use of the device", "AUDCLNT_E_DEVICE_IN_USE");
    case AudioFailure::ServiceNotRunning:
        return named(fmt::format("{} is not running", audio_names.service), "AUDCLNT_E_SERVICE_NOT_RUNNING");
    case AudioFailure::ResourcesInvalidated:
        return named("the stream's resources were invalidated", "AUDCLNT_E_RESOURCES_INVALIDATED");
    default:
        return {};
    }
}

std::string audio_failure_text(AudioFailure failure)
{
    if (auto reason = audio_failure_reason(failure))
        return std::move(*reason);
    return fmt::format(
        "{} (os error {})", audio_failure_sentence(failure).value_or("The sound failed."), std::to_underlying(failure));
}

}
