#include "libs/recorder/device_thread.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/base/thread.h"
#include "libs/recorder/watchdog.h"

namespace sorvek::recorder {

namespace {
    constexpr auto target = "tarvo_recorder::capture::engine";

    // Warnings are what happens to microphones; errors are what should not happen.
    LogLevel level_of(RecorderErrorKind kind)
    {
        using enum RecorderErrorKind;
        switch (kind) {
        case PermissionDenied:
        case NoAudio:
        case DeviceLost:
        case StreamInvalidated:
        case Stalled:
        case Backend:
            return LogLevel::Warn;
        default:
            return LogLevel::Error;
        }
    }

    void start_notify_thread(FailureHandler handler, Error failure)
    {
        auto thread = start_thread("tarvo-recorder-notify",
            [handler = std::move(handler), failure = std::move(failure)](std::stop_token) mutable {
                try {
                    handler(std::move(failure));
                } catch (...) {
                    log_error(target, "the failure handler panicked");
                }
            });
        if (thread)
            thread->detach();
        else
            log_error(target, "cannot spawn the failure notification thread: {}", thread.error().message);
    }
}

void DeviceThread::run(Sender<OpenResult> opened)
{
    auto pipeline = open_capture_pipeline(*backend, options, shared, timeouts);
    if (!pipeline) {
        (void)opened.send(std::unexpected(std::move(pipeline.error())));
        return;
    }
    stream = std::move(pipeline->stream);
    if (!opened.send(std::pair { std::move(pipeline->description), std::move(pipeline->delivery) })) {
        log_warn(target, "the platform finished opening a stream after open timed out; releasing it");
        release_stream();
        log_debug(target, "released the late-opened stream");
        return;
    }

    std::string panic;
    try {
        return watch();
    } catch (std::exception const& exception) {
        panic = exception.what();
    } catch (...) {
        panic = "non-string panic payload";
    }
    record_failure(*shared,
        recorder_error_with_context(
            *shared, RecorderErrorKind::Processing, fmt::format("the device thread panicked: {}", panic)));
    announce_failure();
}

void DeviceThread::watch()
{
    Watchdog watchdog { timeouts, Clock::now() };
    for (;;) {
        auto message = control.receive(Clock::in(timeouts.poll_period));
        if (message ? !obey(std::move(*message)) : message.error() == WaitFailure::Closed)
            return release_stream();
        if (stream && !shared->failure.get())
            check(watchdog);
        if (shared->failure.get())
            announce_failure();
    }
}

// False when the thread shall end.
bool DeviceThread::obey(DeviceControl control_message)
{
    auto& message = control_message.message;
    if (std::holds_alternative<DeviceControl::Stop>(message))
        return false;
    if (!stream)
        return true;
    if (auto const* const set_active = std::get_if<DeviceControl::SetActive>(&message))
        stream->set_active(set_active->active);
    else if (auto* const report = std::get_if<DeviceControl::BackendError>(&message))
        record_failure(*shared, classify_stream_error(*backend, *shared, std::move(report->error)));
    return true;
}

void DeviceThread::check(Watchdog& watchdog)
{
    auto const now = Clock::now();
    auto const findings
        = watchdog.check({ now, shared->callbacks, shared->delivery_progress, shared->recording_since });
    shared->watchdog_tick = now;
    for (auto const& note : findings.notes)
        log(note.level, "tarvo_recorder::capture::watchdog", "{}", note.text);
    if (findings.failure)
        record_failure(*shared, recorder_error_with_context(*shared, findings.failure->kind, findings.failure->detail));
}

// Once: the stream's end marks it as done.
void DeviceThread::announce_failure()
{
    if (!stream)
        return;
    auto const& failure = *shared->failure.get();
    log(level_of(failure.kind), target, "recorder failed: {}", recorder_error_message(failure));
    // The handler first: a platform that hangs while it releases the stream must not hide the failure.
    if (auto handler = std::exchange(on_failure, nullptr))
        start_notify_thread(std::move(handler), failure);
    release_stream();
}

void DeviceThread::release_stream()
{
    if (!stream)
        return;
    auto const start = Clock::now();
    std::exchange(stream, nullptr).reset();
    shared->stream_released = true;
    log_debug(target, "stream released in {}", duration_text(Clock::now() - start));
}

}
