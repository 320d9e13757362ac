#include "libs/platform/audio.h"

#include "libs/platform/audio_names.h"

#include <fmt/format.h>

namespace sorvek {

namespace {
    struct Texts {
        std::string reason;
        std::string_view name {}; // by which the web explains the number
    };

    Texts texts_of(AudioFailure failure)
    {
        switch (failure) {
        case AudioFailure::Unexpected:
            return { "the sound system reported an error" };
        case AudioFailure::AccessDenied:
            return { "access is denied" };
        case AudioFailure::NotFound:
            return { fmt::format("the audio endpoint is gone ({} restarted?)", audio_names.service),
                "ERROR_NOT_FOUND" };
        case AudioFailure::TimedOut:
            return { fmt::format("no answer came from {}", audio_names.service) };
        case AudioFailure::DeviceInvalidated:
            return { "the device was removed or disabled", "AUDCLNT_E_DEVICE_INVALIDATED" };
        case AudioFailure::UnsupportedFormat:
            return { "the device does not support this format" };
        case AudioFailure::DeviceInUse:
            return { "another application has exclusive use of the device", "AUDCLNT_E_DEVICE_IN_USE" };
        case AudioFailure::ServiceNotRunning:
            return { fmt::format("{} is not running", audio_names.service), "AUDCLNT_E_SERVICE_NOT_RUNNING" };
        case AudioFailure::ResourcesInvalidated:
            return { fmt::format("{} ended", audio_names.service), "AUDCLNT_E_RESOURCES_INVALIDATED" };
        }
        return { "the sound system reported an error" };
    }
}

std::string audio_failure_reason(AudioFailure failure) { return texts_of(failure).reason; }

std::string audio_failure_text(AudioFailure failure)
{
    auto const texts = texts_of(failure);
    return fmt::format("{} ({}{}0x{:08X})", texts.reason, texts.name, texts.name.empty() ? "" : ", ",
        static_cast<std::uint32_t>(failure));
}

}
