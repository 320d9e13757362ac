#pragma once
#include "libs/base/clock.h"
#include "libs/base/registration.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace sorvek {

// Failures go by signed numbers. Tables write them as messages to the user do: 0x88890004.
constexpr std::int32_t audio_code(std::uint32_t digits) { return static_cast<std::int32_t>(digits); }

// Why the system's sound refused something. Other numbers than these may occur.
enum class AudioFailure : std::int32_t {
    Unexpected = audio_code(0x80004005),
    AccessDenied = audio_code(0x80070005),
    NotFound = audio_code(0x80070490), // It went between listing and opening.
    TimedOut = audio_code(0x800705B4),
    DeviceInvalidated = audio_code(0x88890004), // It was unplugged.
    UnsupportedFormat = audio_code(0x88890008),
    DeviceInUse = audio_code(0x8889000A),
    ServiceNotRunning = audio_code(0x88890010),
    ResourcesInvalidated = audio_code(0x88890026), // The sound server ended under a stream.
};
template<typename T = void>
using AudioResult = std::expected<T, AudioFailure>;

// For the user: "the device was removed or disabled".
std::string audio_failure_reason(AudioFailure);
// For logs: "the device was removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)".
std::string audio_failure_text(AudioFailure);

enum class AudioFlow { Input, Output };

// A microphone or loudspeakers.
struct AudioEndpoint {
    std::string id {};   // stays the same when the device comes back
    std::string name {}; // for the user
    AudioFlow flow = AudioFlow::Input;
    bool operator==(AudioEndpoint const&) const = default;
};

struct AudioFormat {
    std::uint32_t sample_rate = 0; // Hz
    std::uint16_t channels = 0;
    bool operator==(AudioFormat const&) const = default;
};

struct AudioPacket {
    float const* data = nullptr; // Interleaved, valid until the release. Null: silence.
    std::size_t frames = 0;
    bool is_discontinuous = false; // Sound was lost before it.
};

// One recording stream of an endpoint. One thread at a time; only the set-up blocks.
//
//     client->set_up(client->mix_format(), 500ms, [&] { ready.signal(); });
//     client->start();
//     while (auto const packet = client->next_packet().value()) { …; client->release_packet(); }
class AudioClient {
public:
    // Stops the stream. Once it is destroyed, `on_ready` isn't running and won't run again.
    virtual ~AudioClient() = default;

    virtual AudioFormat mix_format() const = 0; // what the endpoint delivers by itself

    // Once. Without a buffer length the system chooses. Blocks until the system has answered, half a minute at worst.
    // The system calls `on_ready` on a thread of its own whenever packets wait, and when the stream has failed: it must
    // be quick, and call nothing of this header.
    virtual AudioResult<> set_up(AudioFormat const&, std::optional<std::chrono::nanoseconds> buffer_length,
        std::move_only_function<void()> on_ready)
        = 0;
    virtual AudioResult<> start() = 0;
    virtual AudioResult<> stop() = 0;

    // Empty: none waits. Each packet is released before the next one is asked for.
    virtual AudioResult<std::optional<AudioPacket>> next_packet() = 0;
    virtual AudioResult<> release_packet() = 0;
};

// Plays on one output. Its end cuts off what wasn't heard yet. One thread at a time.
class AudioOutput {
public:
    virtual ~AudioOutput() = default;
    // Blocks while more than about two seconds wait to be heard.
    virtual AudioResult<> play(std::span<float const> samples) = 0;
    virtual AudioResult<> wait_until_heard() = 0;
};

// Plays one clip at a time on one output, and can pause. Its end falls silent at once. One thread at a time; no call
// waits for the sound.
class ClipPlayer {
public:
    virtual ~ClipPlayer() = default;
    // In place of what plays. Also ends a pause.
    virtual void play(std::uint64_t clip, std::vector<float> mono_samples, std::uint32_t sample_rate) = 0;
    virtual void stop() = 0;
    virtual void pause() = 0;
    virtual void resume() = 0;
};

// The system's sound. Any thread may call any member, several at once. Each call blocks until the system has answered,
// to the given time or half a minute at worst.
class AudioSystem {
public:
    virtual ~AudioSystem() = default;

    // The one that programs use unless they are told another. Empty: there is none.
    virtual AudioResult<std::optional<AudioEndpoint>> default_endpoint(AudioFlow, Clock::time_point until) = 0;
    // All that work now, in the system's order. What records a loudspeaker is no microphone.
    virtual AudioResult<std::vector<AudioEndpoint>> endpoints(Clock::time_point until) = 0;
    // The client stays with its endpoint: it fails when that goes. One of an output records what that plays.
    virtual AudioResult<std::unique_ptr<AudioClient>> create_client(AudioEndpoint const&, Clock::time_point until) = 0;
    // The handler runs when another endpoint is the default, or none is left: like on_ready above.
    virtual AudioResult<Registration> watch_default(AudioFlow, std::move_only_function<void()> on_change) = 0;

    // Without an id: the default output.
    virtual AudioResult<std::unique_ptr<AudioOutput>> open_output(
        std::optional<std::string> const& id, std::uint32_t sample_rate, std::uint16_t channels)
        = 0;
    // `on_end` runs when a clip was heard to its end, and when the output fails under it: like on_ready above. An
    // output that goes away fails only if the system has no other.
    virtual AudioResult<std::unique_ptr<ClipPlayer>> open_player(std::optional<std::string> const& id,
        Clock::time_point until, std::move_only_function<void(std::uint64_t clip, AudioResult<>)> on_end)
        = 0;
    virtual AudioResult<bool> is_muted(std::string const& output_id, Clock::time_point until) = 0;
    virtual AudioResult<> set_muted(std::string const& output_id, bool, Clock::time_point until) = 0;
};

// The sound server's library is loaded by the first call of a member. Never destroyed.
AudioSystem& system_audio();

}
