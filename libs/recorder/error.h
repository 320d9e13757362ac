#pragma once
#include "libs/recorder/records.h"

namespace sorvek::recorder {

enum class RecorderErrorKind : std::uint8_t {
    DeviceUnavailable,
    DeviceBusy,
    PermissionDenied,
    UnsupportedFormat,
    InvalidChannel,
    OpenTimedOut,
    NoAudio,
    DeviceLost,
    StreamInvalidated,
    Stalled,
    SinkStalled,
    Backend,
    Processing,
    AlreadyRecording,
    NotRecording,
    StopFromSink,
    CloseTimedOut,
};
std::string_view recorder_error_kind_name(RecorderErrorKind); // "DeviceLost", for logs

// Every failure of the recorder.
struct Error {
    RecorderErrorKind kind;
    std::optional<InputDevice> device {};               // the one that was open
    std::optional<std::chrono::nanoseconds> elapsed {}; // since its stream started
    std::optional<std::string> detail {};

    bool operator==(Error const&) const = default;
};

// For the user, as one sentence: "TestMic (PulseAudio) disconnected 12.3 s into the stream: the device was removed".
std::string recorder_error_message(Error const&);

// Told of the first failure of an open capture, on a thread of its own: it may take its time.
using FailureHandler = std::move_only_function<void(Error)>;

// The failure with the way to the system's privacy settings before its detail. For every PermissionDenied.
Error with_microphone_privacy_hint(Error);

// The failure of listing, opening or starting a device, with `device` where one was open already.
Error recorder_error_from_backend(CaptureBackendError, std::optional<InputDevice> device);

}
