#include "libs/audio_io/error.h"

#include <utility>

#include <fmt/format.h>

namespace sorvek::audio_io {

namespace {
    AudioIoErrorKind kind_of(AudioFailure failure)
    {
        using enum AudioIoErrorKind;
        switch (static_cast<std::uint32_t>(failure)) {
        case 0x80070005:
            return PermissionDenied;
        case 0x80070490: // The endpoint is gone, or the sound server has begun anew.
        case 0x88890010: // The sound server isn't running.
        case 0x88890026: // It has ended.
            return StreamInvalidated;
        case 0x88890004: // invalidated
        case 0x8889000F: // creating the endpoint failed
            return DeviceNotAvailable;
        case 0x8889000A:
            return DeviceBusy;
        default:
            return Other;
        }
    }

    std::string_view description(AudioIoErrorKind kind)
    {
        switch (kind) {
        case AudioIoErrorKind::DeviceNotAvailable:
            return "The requested audio device is not available. It may have been disconnected.";
        case AudioIoErrorKind::DeviceBusy:
            return "The requested device is temporarily busy. Another application or stream may be using it.";
        case AudioIoErrorKind::PermissionDenied:
            return "Permission denied. Grant the required access and retry.";
        case AudioIoErrorKind::StreamInvalidated:
            return "The stream configuration is no longer valid and must be rebuilt.";
        case AudioIoErrorKind::Xrun:
            return "A buffer underrun or overrun occurred.";
        case AudioIoErrorKind::Other:
            return "An error occurred.";
        }
        std::unreachable();
    }
}

std::string error_text(AudioIoError const& error)
{
    if (!error.failure)
        return error.message.value_or(std::string { description(error.kind) });
    auto const failure = audio_failure_text(*error.failure);
    return error.message ? fmt::format("{}: {}", *error.message, failure) : failure;
}

AudioIoError error_of(AudioFailure failure) { return { .kind = kind_of(failure), .failure = failure }; }

AudioIoError error_with_context(std::string_view context, AudioIoError const& error)
{
    auto message = error.message ? fmt::format("{}: {}", context, *error.message) : std::string { context };
    return { error.kind, std::move(message), error.failure };
}

AudioIoError error_with_context(std::string_view context, AudioFailure failure)
{
    return error_with_context(context, error_of(failure));
}

}
