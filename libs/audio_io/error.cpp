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
        case 0x88890026: // resources
            return StreamInvalidated;
        case 0x88890001: // not initialized
        case 0x88890002: // already initialized
        case 0x88890003: // wrong kind of endpoint
        case 0x88890005: // not stopped
            return UnsupportedOperation;
        case 0x88890004: // invalidated
        case 0x8889000F: // creating the endpoint failed
            return DeviceNotAvailable;
        case 0x8889000A:
            return DeviceBusy;
        case 0x88890008: // format
        case 0x8889000E: // no exclusive use
        case 0x88890012: // exclusive use only
        case 0x88890016: // buffer length
        case 0x88890019: // buffer alignment
        case 0x88890020: // period
            return UnsupportedConfig;
        case 0x88890010:
            return HostUnavailable;
        default:
            return Unclassified;
        }
    }
}

std::string_view description(AudioIoErrorKind kind)
{
    switch (kind) {
    case AudioIoErrorKind::DeviceBusy:
        return "The requested device is temporarily busy. Another application or stream may be using it.";
    case AudioIoErrorKind::DeviceChanged:
        return "The audio route changed. The stream was automatically rerouted to a different device.";
    case AudioIoErrorKind::DeviceNotAvailable:
        return "The requested audio device is not available. It may have been disconnected.";
    case AudioIoErrorKind::HostUnavailable:
        return "The requested audio host is not available. The subsystem or daemon may not be installed or running.";
    case AudioIoErrorKind::InvalidInput:
        return "Invalid input or argument.";
    case AudioIoErrorKind::PermissionDenied:
        return "Permission denied. Grant the required access and retry.";
    case AudioIoErrorKind::RealtimeDenied:
        return "Real-time scheduling was refused for the audio thread. Audio may be subject to increased latency or "
               "glitches under load.";
    case AudioIoErrorKind::ResourceExhausted:
        return "An OS resource limit was reached. Freeing resources and retrying may succeed.";
    case AudioIoErrorKind::StreamInvalidated:
        return "The stream configuration is no longer valid and must be rebuilt.";
    case AudioIoErrorKind::UnsupportedConfig:
        return "The requested stream configuration is not supported by the device.";
    case AudioIoErrorKind::UnsupportedOperation:
        return "The requested operation is not supported.";
    case AudioIoErrorKind::Xrun:
        return "A buffer underrun or overrun occurred.";
    case AudioIoErrorKind::Unclassified:
        return "The audio backend returned an unclassified error.";
    case AudioIoErrorKind::Unspecified:
        return "An error occurred.";
    }
    std::unreachable();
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
