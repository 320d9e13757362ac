#include "libs/recorder/recorder.h"

#include "libs/base/log.h"
#include "libs/recorder/device_thread.h"
#include "libs/recorder/watchdog.h"

namespace sorvek::recorder {

namespace {
    constexpr auto target = "tarvo_recorder::capture::engine";
    constexpr std::uint32_t lowest_rate = 1'000;
    constexpr std::uint32_t highest_rate = 768'000;

    double seconds(Clock::duration duration) { return std::chrono::duration<double> { duration }.count(); }

    std::unexpected<Error> no_thread(sorvek::Error const& error)
    {
        return refuse(RecorderErrorKind::Backend, fmt::format("cannot spawn a thread: {}", error.message));
    }

    // The device's answer. Without one in time, the device thread has been told to release whatever it still opens.
    std::optional<OpenResult> await_open(Receiver<OpenResult>& results, Clock::time_point until)
    {
        auto result = results.receive(until);
        if (result)
            return std::move(*result);
        if (result.error() == WaitFailure::Closed)
            return refuse(RecorderErrorKind::Processing, "the device thread exited during open");
        if (auto late = results.close(); !late.empty())
            return std::move(late.front());
        return std::nullopt;
    }
}

Result<std::unique_ptr<Recorder>> open_capture(RecorderOptions options, std::shared_ptr<CaptureBackend> backend,
    RecorderTimeouts timeouts, Clock::time_point asked_at, FailureHandler on_failure)
{
    auto const start = Clock::now();
    if (auto const rate = options.sample_rate; rate && (*rate < lowest_rate || *rate > highest_rate))
        return refuse(RecorderErrorKind::UnsupportedFormat,
            fmt::format("sample_rate {} Hz is outside {}..={} Hz", *rate, lowest_rate, highest_rate));
    if (options.frames_per_chunk == 0)
        return refuse(RecorderErrorKind::UnsupportedFormat, "frames_per_chunk must be at least 1");

    auto const failed = std::make_shared<std::atomic<bool>>(false);
    auto [control, control_receiver] = make_channel<DeviceControl>();
    auto const shared = std::make_shared<CaptureShared>(std::move(control));
    auto [result_sender, results] = make_channel<OpenResult>(1);
    auto [device_done_sender, device_done] = make_channel<std::monostate>();
    DeviceThread body {
        .done = std::move(device_done_sender),
        .backend = backend,
        .options = options,
        .timeouts = timeouts,
        .shared = shared,
        .control = std::move(control_receiver),
        .on_failure =
            [failed, on_failure = std::move(on_failure)](Error failure) mutable {
                *failed = true;
                if (on_failure)
                    on_failure(std::move(failure));
            },
    };
    auto device_thread = start_thread(
        "tarvo-recorder-device", [body = std::move(body), sender = std::move(result_sender)](std::stop_token) mutable {
            body.run(std::move(sender));
        });
    if (!device_thread)
        return no_thread(device_thread.error());

    auto result = await_open(results, asked_at + timeouts.open);
    if (!result) {
        auto error = recorder_error_with_context(
            *shared, RecorderErrorKind::OpenTimedOut, fmt::format("no result within {:.1f} s", seconds(timeouts.open)));
        log_warn(target,
            "{}; the opening thread is detached and will release the stream if the platform call ever completes",
            recorder_error_message(error));
        device_thread->detach();
        return std::unexpected(std::move(error));
    }
    if (!*result) {
        log_warn(target, "open failed: {}", recorder_error_message(result->error()));
        return std::unexpected(std::move(result->error()));
    }

    auto& [description, delivery_half] = **result;
    auto [commands, command_receiver] = make_channel<DeliveryCommand>();
    auto [delivery_done_sender, delivery_done] = make_channel<std::monostate>();
    auto delivery_thread = start_thread("tarvo-recorder-delivery",
        [done = std::move(delivery_done_sender),
            body = std::make_unique<DeliveryThread>(std::move(delivery_half), shared, std::move(command_receiver))](
            std::stop_token) { body->run(); });
    if (!delivery_thread) {
        (void)shared->device_control.send({ DeviceControl::Stop {} });
        device_thread->detach();
        return no_thread(delivery_thread.error());
    }
    log_info(target, "opened {} ({}) in {} ms at {} Hz, {} ch; delivering {} Hz, {} ch, {}-frame chunks",
        description.device.name, description.device.backend,
        std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count(), description.device_rate,
        description.device_channels, description.sample_rate, description.channels, description.frames_per_chunk);
    return std::unique_ptr<Recorder> { new Recorder { std::move(commands), std::move(description), timeouts, shared,
        std::move(backend), failed, options.suspend_when_idle,
        { std::move(device_done), std::move(delivery_done), std::move(*device_thread),
            std::move(*delivery_thread) } } };
}

Recorder::Recorder(Sender<DeliveryCommand> delivery, CaptureDescription description, RecorderTimeouts const& timeouts,
    std::shared_ptr<CaptureShared> shared, std::shared_ptr<CaptureBackend> backend,
    std::shared_ptr<std::atomic<bool>> failed, bool suspend_when_idle, Threads threads)
    : m_delivery(std::move(delivery))
    , m_description(std::move(description))
    , m_timeouts(timeouts)
    , m_shared(std::move(shared))
    , m_backend(std::move(backend))
    , m_failed(std::move(failed))
    , m_suspend_when_idle(suspend_when_idle)
    , m_threads(std::move(threads))
{
}

Recorder::~Recorder()
{
    if (auto const closed = close_recorder(); !closed)
        log_warn("tarvo_recorder", "closing the recorder on drop failed: {}", recorder_error_message(closed.error()));
}

std::expected<void, Recorder::RefusedStart> Recorder::start_recording(std::unique_ptr<RecorderSink> sink)
{
    std::lock_guard const lock { m_state_mutex };
    auto const refuse = [&](Error error) {
        return std::unexpected(RefusedStart { std::move(error), std::move(sink) });
    };
    if (m_state != State::Idle)
        return refuse(recorder_error_with_context(*m_shared, RecorderErrorKind::AlreadyRecording));
    if (auto const* const failure = m_shared->failure.get())
        return refuse(*failure);
    if (m_backend->requires_consent_check() && m_backend->microphone_consent() == MicrophoneConsent::Denied)
        return refuse(
            record_failure(*m_shared, recorder_error_with_context(*m_shared, RecorderErrorKind::PermissionDenied)));

    DeliveryCommand command { DeliveryCommand::Start { std::move(sink), Clock::now() } };
    if (!m_delivery.send(std::move(command))) {
        sink = std::move(std::get<DeliveryCommand::Start>(command.command).sink);
        return refuse(record_failure(*m_shared,
            recorder_error_with_context(*m_shared, RecorderErrorKind::Processing, "the delivery thread exited")));
    }
    m_state = State::Recording;
    m_shared->recording_since = Clock::now();
    if (m_suspend_when_idle)
        (void)m_shared->device_control.send({ DeviceControl::SetActive { true } });
    return {};
}

Result<StoppedRecording> Recorder::stop_recording()
{
    if (DeliveryThread::is_current(*m_shared)) {
        log_warn(target, "stop called from inside the sink; the recording continues");
        return std::unexpected(recorder_error_with_context(*m_shared, RecorderErrorKind::StopFromSink));
    }
    {
        std::lock_guard const lock { m_state_mutex };
        if (m_state != State::Recording)
            return std::unexpected(recorder_error_with_context(*m_shared, RecorderErrorKind::NotRecording));
        m_state = State::Stopping;
    }
    auto result = collect();
    if (m_suspend_when_idle)
        (void)m_shared->device_control.send({ DeviceControl::SetActive { false } });
    m_shared->recording_since = Clock::never;
    std::lock_guard const lock { m_state_mutex };
    m_state = State::Idle;
    return result;
}

Result<StoppedRecording> Recorder::collect()
{
    auto const fail_with = [&](RecorderErrorKind kind, std::string detail) {
        return record_failure(*m_shared, recorder_error_with_context(*m_shared, kind, std::move(detail)));
    };
    // The device thread may not have looked yet since the machine woke up.
    if (!m_shared->failure.get())
        if (auto suspension
            = suspension_failure(m_timeouts, m_shared->watchdog_tick, m_shared->recording_since, Clock::now()))
            fail_with(suspension->kind, std::move(suspension->detail));
    if (auto const* const failure = m_shared->failure.get(); failure && failure->kind == RecorderErrorKind::SinkStalled)
        return std::unexpected(*failure); // The delivery thread is stuck inside the sink.

    auto [answer, reply] = make_reply<StoppedRecording>();
    (void)m_delivery.send({ DeliveryCommand::Stop { std::move(answer) } }); // Refused: the reply is closed.
    auto stopped = reply.wait(Clock::in(m_timeouts.stop_reply));
    if (stopped)
        return std::move(*stopped);
    if (stopped.error() == WaitFailure::Closed)
        return std::unexpected(fail_with(RecorderErrorKind::Processing, "the delivery thread exited"));

    auto const stall = recorder_error_with_context(*m_shared, RecorderErrorKind::SinkStalled,
        fmt::format("stop did not complete within {:.1f} s", seconds(m_timeouts.stop_reply)));
    auto kept = record_failure(*m_shared, stall);
    if (kept.kind != RecorderErrorKind::SinkStalled)
        log_error(target, "recording lost: {}", recorder_error_message(stall));
    return std::unexpected(std::move(kept));
}

Result<> Recorder::close_recorder()
{
    std::optional<Threads> threads;
    {
        std::lock_guard const lock { m_threads_mutex };
        threads = std::exchange(m_threads, std::nullopt);
    }
    if (!threads)
        return {};
    (void)m_delivery.send({ DeliveryCommand::Close {} });
    (void)m_shared->device_control.send({ DeviceControl::Stop {} });

    Result<> result;
    if (threads->device_done.receive(Clock::in(m_timeouts.device_release)).error() == WaitFailure::TooLate) {
        auto error = recorder_error_with_context(*m_shared, RecorderErrorKind::CloseTimedOut,
            fmt::format("the platform did not release the stream within {:.1f} s", seconds(m_timeouts.device_release)));
        log_warn(target, "{}; the device thread is detached and the stream may stay open until the process exits",
            recorder_error_message(error));
        threads->device.detach();
        result = std::unexpected(std::move(error));
    }
    if (DeliveryThread::is_current(*m_shared)) {
        log_debug(target, "closed from inside the sink; the delivery thread exits after it returns");
        threads->delivery.detach();
    } else if (threads->delivery_done.receive(Clock::in(m_timeouts.delivery_exit)).error() == WaitFailure::TooLate) {
        log_warn(target, "the delivery thread is still inside the sink; it is detached");
        threads->delivery.detach();
    }
    if (result)
        log_debug(target, "recorder closed");
    return result; // What was not let go has ended, and is joined here.
}

}
