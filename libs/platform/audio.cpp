#include "libs/platform/audio.h"

#include "libs/platform/audio_names.h"

#include <utility>

#include <fmt/format.h>

namespace sorvek {

std::string audio_failure_text(AudioFailure failure)
{
    auto const code = std::to_underlying(failure);
    auto const named = [&](std::string const& reason, std::string_view name) {
        return fmt::format("{} ({}, 0x{:08X})", reason, name, code);
    };
    auto const numbered = [&](std::string const& sentence) {
        return fmt::format("{} (os error {})", sentence, static_cast<std::int32_t>(code));
    };
    switch (failure) {
    case AudioFailure::SoundLost:
        return "A buffer overrun or underrun occurred";
    case AudioFailure::Unexpected:
        return numbered("The sound system reported an error.");
    case AudioFailure::AccessDenied:
        return numbered("Access is denied.");
    case AudioFailure::NotFound:
        return named(fmt::format("the audio endpoint is gone ({} restarted?)", audio_names.service), "ERROR_NOT_FOUND");
    case AudioFailure::TimedOut:
        return numbered(fmt::format("No answer came from {}.", audio_names.service));
    case AudioFailure::DeviceInvalidated:
        return named("the device was removed or disabled", "AUDCLNT_E_DEVICE_INVALIDATED");
    case AudioFailure::UnsupportedFormat:
        return numbered("The device does not support this format.");
    case AudioFailure::DeviceInUse:
        return named("another application has exclusive use of the device", "AUDCLNT_E_DEVICE_IN_USE");
    case AudioFailure::ServiceNotRunning:
        return named(fmt::format("{} is not running", audio_names.service), "AUDCLNT_E_SERVICE_NOT_RUNNING");
    case AudioFailure::ResourcesInvalidated:
        return named("the stream's resources were invalidated", "AUDCLNT_E_RESOURCES_INVALIDATED");
    }
    std::unreachable();
}

}
