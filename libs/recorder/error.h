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
    std::optional<AudioFailure> failure {}; // what the system answered

    bool operator==(Error const&) const = default;
};

// For logs, with all that is known: "TestMic (PulseAudio) was disconnected 12.3 s into the stream: the device was
// removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)".
std::string recorder_error_message(Error const&);
// For the user: "TestMic was disconnected".
std::string recorder_error_for_user(Error const&);

// Told of the first failure of an open capture, on a thread of its own: it may take its time.
using FailureHandler = std::move_only_function<void(Error)>;

// The failure of listing, opening or starting a device, with `device` where one was open already.
Error recorder_error_from_backend(AudioIoError, std::optional<InputDevice> device);

}
