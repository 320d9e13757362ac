#pragma once
#include "libs/platform/audio.h"

#include <string_view>

namespace sorvek::recorder {

struct InputDevice {
    std::string id {};            // opens the device again
    std::string name {};          // for the user
    std::uint32_t occurrence = 0; // how many devices listed before it have the same name
    std::string backend {};       // display name of the sound system
    bool is_default = false;
    bool id_is_stable = false; // the id survives other devices of the same name coming and going
    std::optional<std::uint16_t> channels {};
    bool is_monitor = false; // records what a loudspeaker plays
    bool operator==(InputDevice const&) const = default;
};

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
    SinkPanicked, // The sink has thrown; `detail` is what.
    Xrun,         // Sound was lost; the stream goes on.
};
std::string_view recorder_error_kind_name(RecorderErrorKind); // "DeviceLost", for logs

// Every failure of microphones and of recording from them.
struct Error {
    RecorderErrorKind kind;
    std::optional<InputDevice> device {};               // the one that was open
    std::optional<std::chrono::nanoseconds> elapsed {}; // since its stream started
    std::optional<std::string> detail {};               // what was being done, or what was wrong with it
    std::optional<AudioFailure> failure {};             // what the system answered

    bool operator==(Error const&) const = default;
};
template<typename T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> refuse(RecorderErrorKind kind, std::string detail)
{
    return std::unexpected(Error { .kind = kind, .detail = std::move(detail) });
}
Error error_of(AudioFailure);
// The same failure, with what was being done put in front of its detail.
std::unexpected<Error> pass_on(std::string_view context, Error);
inline std::unexpected<Error> pass_on(std::string_view context, AudioFailure failure)
{
    return pass_on(context, error_of(failure));
}

// For logs, with all that is known: "TestMic (PulseAudio) was disconnected 12.3 s into the stream: the device was
// removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)".
std::string recorder_error_message(Error const&);
std::string recorder_error_cause(Error const&); // the part behind the first colon
// For the user: "TestMic was disconnected".
std::string recorder_error_for_user(Error const&);

// Told of the first failure of an open capture, on a thread of its own: it may take its time.
using FailureHandler = std::move_only_function<void(Error)>;

// What a failure means while a device is listed, opened or started. `device` is the one that was open already.
Error recorder_error_from_backend(Error, std::optional<InputDevice> device);

}
