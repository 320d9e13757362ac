#include "libs/recorder/delivery.h"

#include "libs/base/log.h"
#include "libs/base/text.h"

#include <thread>

namespace sorvek::recorder {

using namespace std::chrono_literals;

namespace {
    constexpr auto target = "tarvo_recorder::capture::delivery";
    constexpr auto command_wait = 10ms; // The audio callback wakes nobody: this is how long sound may lie in the ring.

    thread_local CaptureShared const* t_delivers_for = nullptr;

    double seconds(Clock::duration duration) { return std::chrono::duration<double> { duration }.count(); }
}

struct DeliveryThread::Recording {
    std::unique_ptr<RecorderSink> sink;
    std::optional<Error> failure {}; // the first one
    Clock::time_point started_at = Clock::now();
    std::optional<Clock::duration> first_audio_delay {};
    std::uint64_t frames_delivered = 0; // to the sink, at its rate
    std::uint64_t frames_received = 0;  // from the ring, at the device's rate
    std::uint64_t dropped_frames = 0;
    std::uint32_t overruns = 0;
    std::uint64_t silent_run = 0; // frames of exact zeros up to now
    std::uint64_t longest_silent_run = 0;
    bool heard_sound = false;
};

DeliveryThread::DeliveryThread(
    DeliveryHalf half, std::shared_ptr<CaptureShared> shared, Receiver<DeliveryCommand> commands)
    : m_half(std::move(half))
    , m_shared(std::move(shared))
    , m_commands(std::move(commands))
    , m_batch_limit(m_half.slots_per_frame * std::max<std::size_t>(1, m_half.device_rate / 20))
{
}

DeliveryThread::~DeliveryThread() = default;

bool DeliveryThread::is_current(CaptureShared const& shared) { return t_delivers_for == &shared; }

bool DeliveryThread::is_healthy() const { return m_recording && !m_recording->failure; }

void DeliveryThread::run()
{
    t_delivers_for = m_shared.get();
    m_push_chunk = [this](auto samples, auto frames) { push_chunk(samples, frames); };
    for (;;) {
        ++m_shared->delivery_progress;
        // Counted before the look at the commands: what comes later may belong to a recording that starts just now.
        auto const waiting = m_half.ring->readable();
        auto command = waiting > 0 ? m_commands.try_receive() : m_commands.receive(Clock::in(command_wait));
        while (command) {
            if (!handle(*command))
                return;
            command = m_commands.try_receive();
        }
        if (command.error() == WaitFailure::Closed)
            return;

        if (auto const* const failure = m_shared->failure.get(); failure && is_healthy()) {
            drain_and_flush();
            if (is_healthy())
                m_recording->failure = *failure;
        }
        read_ring_batch(waiting);
        collect_dropped_frames();
    }
}

bool DeliveryThread::handle(DeliveryCommand& command)
{
    if (auto* const start_command = std::get_if<DeliveryCommand::Start>(&command.command)) {
        start(*start_command);
        return true;
    }
    if (auto* const stop_command = std::get_if<DeliveryCommand::Stop>(&command.command)) {
        stop(*stop_command);
        return true;
    }
    m_shared->stop_requested = true; // The audio callback writes once more and is done.
    if (std::exchange(m_recording, nullptr))
        log_debug(target, "recorder closed during a recording; discarded it");
    return false;
}

void DeliveryThread::start(DeliveryCommand::Start& command)
{
    log_debug(target, "start processed {} after it was sent; the recording begins with {} audio",
        duration_text(Clock::now() - command.sent_at), m_half.ring->readable() > 0 ? "the queued" : "the next");
    m_shared->dropped_frames = 0;
    m_shared->xruns = 0;
    m_half.resampler.reset();
    m_recording = std::make_unique<Recording>();
    m_recording->sink = std::move(command.sink); // If the capture has failed by now, it still gets what was heard.
}

void DeliveryThread::stop(DeliveryCommand::Stop& command)
{
    if (!m_recording)
        return;
    if (is_healthy()) {
        collect_dropped_frames();
        await_last_callback();
        drain_and_flush();
        if (!m_shared->failure.get()) {
            m_shared->stop_requested = false;
            m_shared->stop_acknowledged = false;
        }
    }
    command.reply(finish());
}

// Afterwards the ring holds all that was heard up to the stop, and nothing more is written. Ends early when the capture
// fails or is closed, and fails it when the callback doesn't come.
void DeliveryThread::await_last_callback()
{
    m_shared->stop_acknowledged = false;
    m_shared->stop_requested = true;
    auto const deadline = Clock::in(m_half.callback_drain);
    while (!m_shared->stop_acknowledged && !m_shared->stream_released && !m_shared->failure.get()) {
        if (Clock::now() >= deadline) {
            auto detail = fmt::format(
                "the audio callback did not run for {:.1f} s while stopping", seconds(m_half.callback_drain));
            record_failure(
                *m_shared, recorder_error_with_context(*m_shared, RecorderErrorKind::Stalled, std::move(detail)));
            return;
        }
        if (read_ring_batch(m_half.ring->readable()) == 0)
            std::this_thread::sleep_for(1ms);
    }
}

StoppedRecording DeliveryThread::finish()
{
    auto const recording = std::exchange(m_recording, nullptr);
    auto& failure = recording->failure;
    if (auto const* const of_device = m_shared->failure.get(); of_device && !failure)
        failure = *of_device;

    auto const in_seconds = [&](std::uint64_t frames) { return static_cast<double>(frames) / m_half.device_rate; };
    auto const silence = std::max(recording->longest_silent_run, recording->silent_run);
    if (recording->frames_received > 0 && !recording->heard_sound)
        log_warn(target,
            "the whole recording ({:.1f} s) was exact digital silence: microphone access denied, a muted device, or a "
            "stale stream",
            in_seconds(recording->frames_received));
    else if (silence >= m_half.device_rate)
        log_debug(target,
            "the recording contained {:.1f} s of exact digital silence: a muted device or a stalled stream",
            in_seconds(silence));
    if (auto const xruns = m_shared->xruns.exchange(0))
        log_warn(target,
            "the platform reported {} xruns during the recording: audio may be missing before the library received it, "
            "not counted in dropped_frames",
            xruns);

    auto const length = seconds(Clock::now() - recording->started_at);
    auto const delay = recording->first_audio_delay;
    auto summary = delay
        ? fmt::format("first audio after {} ms", std::chrono::duration_cast<std::chrono::milliseconds>(*delay).count())
        : "no audio";
    summary += fmt::format(", {} frames", recording->frames_delivered);
    if (recording->dropped_frames > 0)
        summary += fmt::format(", {} dropped in {} overruns", recording->dropped_frames, recording->overruns);

    if (failure)
        log_warn(target, "recording ended early after {:.1f} s ({}): {}", length,
            recorder_error_kind_name(failure->kind), summary);
    else if (recording->dropped_frames > 0)
        log_warn(target, "recording stopped after {:.1f} s with audio dropped: {}", length, summary);
    else
        log_info(target, "recording stopped after {:.1f} s: {}", length, summary);
    return { std::move(recording->sink), std::move(failure), recording->dropped_frames };
}

// Reads whole frames, `limit` slots and 50 ms at most, and gives back how many slots it read.
std::size_t DeliveryThread::read_ring_batch(std::size_t limit)
{
    ++m_shared->delivery_progress;
    auto const count = std::min({ limit, m_batch_limit, m_half.ring->readable() });
    auto const slots = count - count % m_half.slots_per_frame;
    if (slots > 0)
        m_half.ring->read(slots, [&](std::span<float const> run) { deliver_input(run); });
    return slots;
}

void DeliveryThread::deliver_input(std::span<float const> run)
{
    if (!std::exchange(m_heard_audio, true))
        log_debug(
            target, "first audio arrived {} after the stream started", duration_text(Clock::now() - m_started_at));
    if (!is_healthy())
        return;

    auto& recording = *m_recording;
    recording.frames_received += run.size() / m_half.slots_per_frame;
    for (auto rest = run; !rest.empty(); rest = rest.subspan(m_half.slots_per_frame)) {
        auto const frame = rest.first(m_half.slots_per_frame);
        if (std::ranges::all_of(frame, [](float sample) { return sample == 0; })) {
            ++recording.silent_run;
        } else {
            recording.longest_silent_run = std::max(recording.longest_silent_run, recording.silent_run);
            recording.silent_run = 0;
            recording.heard_sound = true;
        }
    }
    m_half.resampler.feed(run, m_push_chunk);
}

void DeliveryThread::push_chunk(std::span<float const> samples, std::size_t frames)
{
    if (!is_healthy())
        return;
    auto const panicked = [&](std::string text) {
        log_error(target, "the sink panicked; ending the recording: {}", text);
        m_recording->failure = { .kind = RecorderErrorKind::SinkPanicked, .detail = std::move(text) };
    };
    try {
        m_recording->sink->on_chunk(
            samples, frames, static_cast<std::uint16_t>(m_half.resampler.channels()), m_half.resampler.output_rate());
    } catch (std::exception const& exception) {
        return panicked(exception.what());
    } catch (...) {
        return panicked("non-string panic payload");
    }
    if (!m_recording->first_audio_delay)
        m_recording->first_audio_delay = Clock::now() - m_recording->started_at;
    m_recording->frames_delivered += frames;
}

// Hands over all that the ring holds now, and then the recording's tail.
void DeliveryThread::drain_and_flush()
{
    for (auto rest = m_half.ring->readable(); rest > 0;) {
        auto const read = read_ring_batch(rest);
        if (read == 0)
            break;
        rest -= read;
    }
    collect_dropped_frames();
    m_half.resampler.flush(m_push_chunk);
}

void DeliveryThread::collect_dropped_frames()
{
    auto const dropped = m_shared->dropped_frames.exchange(0);
    if (dropped == 0 || !is_healthy())
        return;
    m_recording->dropped_frames += dropped;
    if (m_recording->overruns++ == 0)
        log_warn(target, "microphone capture ring dropped {} frames; continuing the active recording", dropped);
}

}
