#include "libs/recorder/error.h"

#include "libs/base/text.h"
#include "libs/platform/audio_names.h"

#include <iterator>
#include <utility>

#include <fmt/format.h>

namespace sorvek::recorder {

namespace {
    struct KindTexts {
        std::string_view name;
        std::string_view alone;
        std::string_view after_device; // Empty where the device has no part in the failure.
    };

    KindTexts texts_of(RecorderErrorKind kind)
    {
        using enum RecorderErrorKind;
        switch (kind) {
        case DeviceUnavailable:
            return { "DeviceUnavailable", "no input device is available", "is not available" };
        case DeviceBusy:
            return { "DeviceBusy", "the input device is in use by another application",
                "is in use by another application" };
        case PermissionDenied:
            return { "PermissionDenied", "microphone access was denied", "access was denied" };
        case UnsupportedFormat:
            return { "UnsupportedFormat", "the requested format is not supported",
                "cannot deliver the requested format" };
        case InvalidChannel:
            return { "InvalidChannel", "the requested channel does not exist", "has no such channel" };
        case OpenTimedOut:
            return { "OpenTimedOut", "the input device did not finish opening in time",
                "did not finish opening in time" };
        case NoAudio:
            return { "NoAudio", "the input device never delivered audio", "never delivered audio" };
        case DeviceLost:
            return { "DeviceLost", "the input device was disconnected", "was disconnected" };
        case StreamInvalidated:
            return { "StreamInvalidated", "the input stream was invalidated", "stream was invalidated" };
        case Stalled:
            return { "Stalled", "the input device stopped delivering audio", "stopped delivering audio" };
        case SinkStalled:
            return { "SinkStalled", "the sink stopped returning", {} };
        case Backend:
            return { "Backend", "the audio backend reported an error", "reported an error" };
        case Processing:
            return { "Processing", "audio processing failed (a bug in tarvo-recorder)", {} };
        case AlreadyRecording:
            return { "AlreadyRecording", "a recording is already active", {} };
        case NotRecording:
            return { "NotRecording", "there is no recording to stop", {} };
        case StopFromSink:
            return { "StopFromSink", "stop cannot be called from inside the sink", {} };
        case CloseTimedOut:
            return { "CloseTimedOut", "the input device did not finish closing in time",
                "did not finish closing in time" };
        case SinkPanicked:
            return { "SinkPanicked", "audio processing failed", {} };
        case Xrun:
            return { "Xrun", "a buffer underrun or overrun occurred", {} };
        }
        std::unreachable();
    }

    RecorderErrorKind kind_of(AudioFailure failure)
    {
        using enum RecorderErrorKind;
        switch (failure) {
        case AudioFailure::AccessDenied:
            return PermissionDenied;
        case AudioFailure::NotFound:
        case AudioFailure::ServiceNotRunning:
        case AudioFailure::ResourcesInvalidated:
            return StreamInvalidated; // Another stream may work.
        case AudioFailure::DeviceInvalidated:
            return DeviceUnavailable;
        case AudioFailure::DeviceInUse:
            return DeviceBusy;
        default:
            return Backend;
        }
    }

    std::string privacy_hint()
    {
        return fmt::format("microphone access is denied for desktop apps ({})", audio_names.microphone_privacy);
    }
}

std::string_view recorder_error_kind_name(RecorderErrorKind kind) { return texts_of(kind).name; }

std::string recorder_error_message(Error const& error)
{
    auto const texts = texts_of(error.kind);
    std::string message;
    auto out = std::back_inserter(message);
    if (error.device && !texts.after_device.empty())
        fmt::format_to(out, "{} ({}) {}", error.device->name, error.device->backend, texts.after_device);
    else
        message = texts.alone;
    if (error.elapsed)
        fmt::format_to(out, " {:.1f} s into the stream", std::chrono::duration<double> { *error.elapsed }.count());
    if (error.kind == RecorderErrorKind::PermissionDenied)
        fmt::format_to(out, ": {}", privacy_hint());
    if (error.detail || error.failure)
        fmt::format_to(out, ": {}", recorder_error_cause(error));
    return message;
}

std::string recorder_error_cause(Error const& error)
{
    if (!error.failure)
        return error.detail.value_or("");
    auto const failure = audio_failure_text(*error.failure);
    return error.detail ? fmt::format("{}: {}", *error.detail, failure) : failure;
}

std::string recorder_error_for_user(Error const& error)
{
    using enum RecorderErrorKind;
    auto const device = error.device ? error.device->name : "The microphone";
    if (error.kind == PermissionDenied)
        return fmt::format("{}: {}", device, privacy_hint());
    if (error.kind == Backend || error.kind == StreamInvalidated)
        return fmt::format("{} does not work{}", device,
            error.failure ? fmt::format(": {}", audio_failure_reason(*error.failure)) : "");
    if (error.kind == AlreadyRecording)
        return "Already recording";
    auto const texts = texts_of(error.kind);
    if (error.device && !texts.after_device.empty())
        return fmt::format("{} {}", device, texts.after_device);
    auto const text = error.kind == SinkPanicked ? recorder_error_message(error) : std::string { texts.alone };
    return to_upper(text.substr(0, 1)) + text.substr(1);
}

Error error_of(AudioFailure failure) { return { .kind = kind_of(failure), .failure = failure }; }

std::unexpected<Error> pass_on(std::string_view context, Error error)
{
    error.detail = error.detail ? fmt::format("{}: {}", context, *error.detail) : std::string { context };
    return std::unexpected(std::move(error));
}

Error recorder_error_from_backend(Error error, std::optional<InputDevice> device)
{
    if (error.kind == RecorderErrorKind::StreamInvalidated)
        error.kind = RecorderErrorKind::Backend; // There was no stream yet.
    error.device = std::move(device);
    return error;
}

}
