#include "libs/recorder/input_stream.h"

#include "libs/platform/audio_names.h"

#include <fmt/format.h>

namespace sorvek::recorder {

using namespace std::chrono_literals;

namespace {
    constexpr auto open_limit = 30s;
    constexpr auto default_limit = 3s;
}

struct InputStream::CaptureThread {
    AudioSystem& system;
    AudioFlow flow;
    AudioFormat format;
    InputHandlers handlers; // the last to go
    std::unique_ptr<AudioClient> client;
    Receiver<Signal> signals;
    bool is_playing = false;
    bool has_heard = false;
    std::vector<float> silence {};

    void run()
    {
        while (auto const signal = signals.receive()) {
            if (signal == Signal::Terminate)
                return;
            if (auto done = obey(*signal); !done)
                return handlers.on_error(std::move(done.error()));
        }
    }

    Result<> obey(Signal signal)
    {
        switch (signal) {
        case Signal::Play:
            if (std::exchange(is_playing, true))
                return {};
            if (auto const started = client->start(); !started)
                return pass_on("Failed to start audio client", started.error());
            return {};
        case Signal::Pause:
            if (!std::exchange(is_playing, false))
                return {};
            if (auto const stopped = client->stop(); !stopped)
                return pass_on("Failed to stop audio client", stopped.error());
            return {};
        case Signal::PacketsReady:
            return read_packets();
        case Signal::DefaultChanged:
            handlers.on_error({ system.default_endpoint(flow, Clock::in(default_limit)).value_or(std::nullopt)
                    ? RecorderErrorKind::StreamInvalidated
                    : RecorderErrorKind::DeviceUnavailable });
            return {};
        case Signal::Terminate:
            break;
        }
        std::unreachable();
    }

    Result<> read_packets()
    {
        for (;;) {
            auto const next = client->next_packet();
            if (!next)
                return std::unexpected(error_of(next.error()));
            if (!*next)
                return {};
            auto const& packet = **next;
            if (std::exchange(has_heard, true) && packet.is_discontinuous) // Before the first one nothing is missed.
                handlers.on_error({ RecorderErrorKind::Xrun });
            auto const length = packet.frames * format.channels;
            if (!packet.data)
                silence.resize(std::max(silence.size(), length));
            handlers.on_data({ packet.data ? packet.data : silence.data(), length });
            if (auto const released = client->release_packet(); !released)
                return pass_on("Failed to release capture buffer", released.error());
        }
    }
};

Result<std::unique_ptr<InputStream>> build_input_stream(
    Device& device, StreamParams const& params, InputHandlers& handlers)
{
    auto const& format = params.format;
    if (format.channels == 0)
        return refuse(RecorderErrorKind::Backend, "channel count must be at least 1");
    if (format.sample_rate == 0)
        return refuse(RecorderErrorKind::Backend, "sample rate must be at least 1 Hz");
    if (params.buffer_frames == 0)
        return refuse(RecorderErrorKind::Backend, "buffer size must be greater than 0");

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
        return pass_on("Failed to initialize audio client", set_up.error());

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
        return refuse(
            RecorderErrorKind::Backend, fmt::format("Failed to create audio thread: {}", thread.error().message));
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

Result<> InputStream::play() { return push(Signal::Play); }
Result<> InputStream::pause() { return push(Signal::Pause); }

Result<> InputStream::push(Signal signal)
{
    if (m_signals->send(std::move(signal)))
        return {};
    return refuse(RecorderErrorKind::StreamInvalidated, "Stream command channel closed");
}

}
