#pragma once
#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace sorvek {

// Why the system's sound refused something. Messages to the user name these numbers.
enum class AudioFailure : std::uint32_t {
    SoundLost = 0, // before the samples that come next; the stream goes on
    Unexpected = 0x80004005,
    AccessDenied = 0x80070005,
    NotFound = 0x80070490, // It went between listing and opening.
    TimedOut = 0x800705B4,
    DeviceInvalidated = 0x88890004, // It was unplugged.
    UnsupportedFormat = 0x88890008,
    DeviceInUse = 0x8889000A,
    ServiceNotRunning = 0x88890010,
    ResourcesInvalidated = 0x88890026, // The sound server ended under a stream.
};
template<typename T = void>
using AudioResult = std::expected<T, AudioFailure>;

// "the device was removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)"
std::string audio_failure_text(AudioFailure);

enum class AudioFlow { Input, Output };

// A microphone or loudspeakers.
struct AudioEndpoint {
    std::string id {};   // stays the same when the device comes back
    std::string name {}; // for the user
    std::uint32_t sample_rate = 0;
    std::uint16_t channels = 0;
    bool is_default = false;
    bool is_muted = false;
};

// A running stream. Its end stops it; once it is destroyed no handler runs or will run, and both are gone.
class AudioInput {
public:
    virtual ~AudioInput() = default;
};

// Both run on the one thread that serves all streams: they must be quick, and call nothing of this header.
struct AudioInputHandlers {
    std::move_only_function<void(std::span<float const> samples)> on_samples; // interleaved
    std::move_only_function<void(AudioFailure)> on_failure; // Nothing follows, unless it is SoundLost.
};

// Plays on one output. Its end cuts off what wasn't heard yet. One thread at a time.
class AudioOutput {
public:
    virtual ~AudioOutput() = default;
    // Blocks while more than about two seconds wait to be heard.
    virtual AudioResult<> play(std::span<float const> samples) = 0;
    virtual AudioResult<> wait_until_heard() = 0;
};

// The system's sound. Any thread may call any member, several at once. Each call blocks until the system has answered,
// `limit` or half a minute at worst.
class AudioSystem {
public:
    virtual ~AudioSystem() = default;
    // As they are now, in the system's order. What records a loudspeaker is no microphone.
    virtual AudioResult<std::vector<AudioEndpoint>> endpoints(AudioFlow, std::chrono::nanoseconds limit) = 0;
    virtual AudioResult<> set_muted(std::string const& output_id, bool, std::chrono::nanoseconds limit) = 0;
    // Records with the endpoint's rate and channels. The stream stays with its microphone: it fails when that goes.
    virtual AudioResult<std::unique_ptr<AudioInput>> open_input(AudioEndpoint const&, AudioInputHandlers) = 0;
    // Without an id: the default output.
    virtual AudioResult<std::unique_ptr<AudioOutput>> open_output(
        std::optional<std::string> const& id, std::uint32_t sample_rate, std::uint16_t channels)
        = 0;
};

// The sound server's library is loaded by the first call of a member. Never destroyed.
AudioSystem& system_audio();

}
