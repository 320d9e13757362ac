#include "libs/audio_io/input_stream.h"

#include "libs/audio_io/sample_format.h"
#include "libs/platform/audio_names.h"

#include <cstring>

#include <fmt/format.h>

namespace sorvek::audio_io {

using namespace std::chrono_literals;

namespace {
    constexpr auto open_limit = 30s;
    constexpr auto default_limit = 3s;

    bool is_dsd(SampleFormat format) { return format >= SampleFormat::DsdU8; }

    // Where an unsigned sample has its highest bit, which is all there is in silence. Empty: silence is 0.
    std::optional<std::size_t> highest_byte(SampleFormat format)
    {
        switch (format) {
        case SampleFormat::U8:
            return 0;
        case SampleFormat::U16:
            return 1;
        case SampleFormat::U24:
            return 2;
        case SampleFormat::U32:
            return 3;
        case SampleFormat::U64:
            return 7;
        default:
            return {};
        }
    }
}

struct InputStream::CaptureThread {
    AudioSystem& system;
    AudioFlow flow;
    AudioFormat format;
    InputHandlers handlers; // the last to go
    std::unique_ptr<AudioClient> client;
    Receiver<Signal> signals;
    bool is_playing = false;
    std::vector<std::uint64_t> converted {}; // samples that can't be handed on as they lie

    void run()
    {
        while (auto const signal = signals.receive()) {
            if (signal == Signal::Terminate)
                return;
            if (auto done = obey(*signal); !done)
                return handlers.on_error(std::move(done.error()));
        }
    }

    AudioIoResult<> obey(Signal signal)
    {
        switch (signal) {
        case Signal::Play:
            if (std::exchange(is_playing, true))
                return {};
            if (auto const started = client->start(); !started)
                return std::unexpected(error_with_context("Failed to start audio client", started.error()));
            return {};
        case Signal::Pause:
            if (!std::exchange(is_playing, false))
                return {};
            if (auto const stopped = client->stop(); !stopped)
                return std::unexpected(error_with_context("Failed to stop audio client", stopped.error()));
            return {};
        case Signal::PacketsReady:
            return read_packets();
        case Signal::DefaultChanged:
            handlers.on_error({ system.default_endpoint(flow, Clock::in(default_limit)).value_or(std::nullopt)
                    ? AudioIoErrorKind::StreamInvalidated
                    : AudioIoErrorKind::DeviceNotAvailable });
            return {};
        case Signal::Terminate:
            break;
        }
        std::unreachable();
    }

    AudioIoResult<> read_packets()
    {
        for (;;) {
            auto const next = client->next_packet();
            if (!next)
                return std::unexpected(error_of(next.error()));
            if (!*next)
                return {};
            auto const& packet = **next;
            if (packet.is_discontinuous && packet.start.frames > 0) // Before the first one nothing is missed.
                handlers.on_error({ AudioIoErrorKind::Xrun });
            auto const position = client->clock_position();
            if (!position)
                return std::unexpected(error_with_context("Failed to get clock position", position.error()));
            handlers.on_data({ format.samples, samples_of(packet), packet.frames * format.channels },
                { position->time, packet.start.time });
            if (auto const released = client->release_packet(); !released)
                return std::unexpected(error_with_context("Failed to release capture buffer", released.error()));
        }
    }

    void const* samples_of(AudioPacket const& packet)
    {
        if (packet.data && format.samples != SampleFormat::I24)
            return packet.data;
        auto const length = packet.frames * format.channels;
        auto const size = sample_size(format.samples);
        converted.assign((length * size + 7) / 8, 0);
        auto* const bytes = reinterpret_cast<std::byte*>(converted.data());
        if (packet.data) {
            for (std::size_t i = 0; i < length; ++i) {
                std::int32_t sample;
                std::memcpy(&sample, static_cast<std::byte const*>(packet.data) + i * size, size);
                sample >>= 8;
                std::memcpy(bytes + i * size, &sample, size);
            }
        } else if (auto const highest = highest_byte(format.samples)) {
            for (std::size_t i = 0; i < length; ++i)
                bytes[i * size + *highest] = std::byte { 0x80 };
        }
        return bytes;
    }
};

AudioIoResult<std::unique_ptr<InputStream>> build_input_stream(
    Device& device, StreamParams const& params, InputHandlers& handlers)
{
    auto const fail_with = [](AudioIoErrorKind kind, std::string message) {
        return std::unexpected(AudioIoError { kind, std::move(message) });
    };
    auto const& format = params.format;
    if (format.channels == 0)
        return fail_with(AudioIoErrorKind::InvalidInput, "channel count must be at least 1");
    if (format.sample_rate == 0)
        return fail_with(AudioIoErrorKind::InvalidInput, "sample rate must be at least 1 Hz");
    if (params.buffer_frames == 0)
        return fail_with(AudioIoErrorKind::InvalidInput, "buffer size must be greater than 0");
    if (is_dsd(format.samples))
        return fail_with(
            AudioIoErrorKind::UnsupportedConfig, "Stream configuration could not be converted to a compatible format");

    auto client = device.take_client(Clock::in(open_limit));
    if (!client)
        return std::unexpected(std::move(client.error()));
    auto [sender, receiver] = make_channel<InputStream::Signal>();
    std::optional<std::chrono::nanoseconds> buffer_length;
    if (params.buffer_frames)
        buffer_length = std::chrono::nanoseconds { 1s } * *params.buffer_frames / format.sample_rate;
    auto const set_up
        = (*client)->set_up(format, buffer_length, [sender] { (void)sender.send(InputStream::Signal::PacketsReady); });
    if (!set_up)
        return std::unexpected(error_with_context("Failed to initialize audio client", set_up.error()));

    std::unique_ptr<InputStream> stream { new InputStream };
    if (device.follows_default()) {
        auto watch = device.system().watch_default(
            device.flow(), [sender] { (void)sender.send(InputStream::Signal::DefaultChanged); });
        if (!watch)
            return std::unexpected(error_of(watch.error()));
        stream->m_default_watch = std::move(*watch);
    }
    auto thread = start_thread(fmt::format("audio_io_{}_in", audio_names.id_prefix),
        [body = std::make_unique<InputStream::CaptureThread>(device.system(), device.flow(), format,
             std::move(handlers), std::move(*client), std::move(receiver))](std::stop_token) { body->run(); });
    if (!thread)
        return fail_with(AudioIoErrorKind::ResourceExhausted,
            fmt::format("Failed to create audio thread: {}", thread.error().message));
    stream->m_thread = std::move(*thread);
    stream->m_signals = std::move(sender);
    return stream;
}

InputStream::~InputStream()
{
    if (!m_signals) // It was never completely built.
        return;
    (void)push(Signal::Terminate);
    if (m_thread.is_current())
        m_thread.detach();
    else
        m_thread.join();
}

AudioIoResult<> InputStream::play() { return push(Signal::Play); }
AudioIoResult<> InputStream::pause() { return push(Signal::Pause); }

AudioIoResult<> InputStream::push(Signal signal)
{
    if (m_signals->send(std::move(signal)))
        return {};
    return std::unexpected(AudioIoError { AudioIoErrorKind::StreamInvalidated, "Stream command channel closed" });
}

}
