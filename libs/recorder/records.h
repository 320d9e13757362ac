#pragma once
#include "libs/recorder/consent.h"
#include "libs/recorder/error.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

// What the recorder, its capture backend and their users share: records and interfaces, no behaviour.
namespace sorvek::recorder {

// Which channels of the device a capture keeps.
struct ChannelSelection {
    enum class Kind : std::uint8_t {
        All,    // interleaved, in device order
        Mix,    // one value for each frame, the mean of all channels
        Single, // `channel` alone
    } kind = Kind::Mix;
    std::uint16_t channel = 0; // numbered from 0; read for Single only

    static constexpr ChannelSelection all() { return { Kind::All }; }
    static constexpr ChannelSelection mix() { return { Kind::Mix }; }
    static constexpr ChannelSelection single(std::uint16_t index) { return { Kind::Single, index }; }
    bool operator==(ChannelSelection const&) const = default;
};

struct RecorderOptions {
    std::optional<std::size_t> frames_per_chunk {}; // for each call of the sink; absent: 10 ms at the delivery rate
    std::optional<std::string> device {};           // an InputDevice's id; absent: the system's default microphone
    std::optional<std::uint32_t> sample_rate {};    // Hz, 1000 to 768000; absent: as the device delivers
    ChannelSelection channel_selection {};
    bool suspend_when_idle = false; // asks the platform to rest the stream between recordings
};

// The limits of every wait. Only tests change them.
struct RecorderTimeouts {
    std::chrono::nanoseconds open = std::chrono::seconds { 10 };              // opening a device
    std::chrono::nanoseconds device_release = std::chrono::seconds { 5 };     // closing: the platform lets go
    std::chrono::nanoseconds delivery_exit = std::chrono::seconds { 1 };      // closing: the sink returns
    std::chrono::nanoseconds first_audio = std::chrono::seconds { 10 };       // stream start to first callback
    std::chrono::nanoseconds callback_silence = std::chrono::seconds { 5 };   // also a gap that means the machine slept
    std::chrono::nanoseconds delivery_progress = std::chrono::seconds { 10 }; // longest call of a sink
    std::chrono::nanoseconds callback_drain = std::chrono::seconds { 2 };     // stopping: the audio callback answers
    std::chrono::nanoseconds stop_reply = std::chrono::seconds { 5 };         // stopping: the delivery thread answers
    std::chrono::nanoseconds poll_period = std::chrono::milliseconds { 50 };  // between looks of the watchdog
};

// Both run on the platform's capture thread, one call at a time. Neither blocks.
using DataCallback = std::move_only_function<void(std::span<float const> interleaved)>;
using ErrorCallback = std::move_only_function<void(Error)>;

// A running stream. Its end stops the stream; once it is destroyed no callback runs or will run, and both are gone.
class CaptureStreamHandle {
public:
    virtual ~CaptureStreamHandle() = default;
    virtual void set_active(bool) = 0;
};

class OpenedCaptureDevice {
public:
    virtual ~OpenedCaptureDevice() = default;
    virtual InputDevice const& device() const = 0;
    virtual AudioFormat stream_format() const = 0; // The stream delivers exactly this.
    // Once at most; the opened device is of no use afterwards. A failed start has released both callbacks.
    virtual Result<std::unique_ptr<CaptureStreamHandle>> start_capture_stream(DataCallback, ErrorCallback) = 0;
};

// The recorder's only view of the platform's microphones. Any thread may call it, several at once, and every call may
// block for as long as the platform does.
class CaptureBackend {
public:
    virtual ~CaptureBackend() = default;
    virtual Result<std::vector<InputDevice>> list_input_devices() = 0;
    // Of the system's default microphone; far quicker than the list. Empty: there is none, or nobody tells.
    virtual std::optional<std::string> default_input_id() = 0;
    // Without an id: the system's default microphone.
    virtual Result<std::unique_ptr<OpenedCaptureDevice>> open_input_device(std::optional<std::string> id) = 0;
    virtual MicrophoneConsent microphone_consent() = 0;
    // Whether consent must be asked before each capture, because a refusal gives silence in place of an error.
    virtual bool requires_consent_check() = 0;
};

// What the device thread is told.
struct DeviceControl {
    struct FailureRecorded { };
    struct Stop { };
    struct SetActive {
        bool active;
    };
    struct BackendError {
        Error error;
    };
    std::variant<FailureRecorded, Stop, SetActive, BackendError> message;
};

// Takes the audio of one recording. Handed over with each start and back with its stop.
class RecorderSink {
public:
    virtual ~RecorderSink() = default;
    // On the recorder's delivery thread. `samples` are whole chunks, padded with zeros: only the first
    // frames × channels are audio. An exception ends the recording, not the capture. Delivery waits for the return.
    virtual void on_chunk(
        std::span<float const> samples, std::size_t frames, std::uint16_t channels, std::uint32_t sample_rate)
        = 0;
};

}
