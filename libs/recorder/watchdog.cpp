#include "libs/recorder/watchdog.h"

#include <algorithm>
#include <utility>

namespace sorvek::recorder {

namespace {
    double seconds(Clock::duration duration) { return std::chrono::duration<double> { duration }.count(); }
}

std::optional<Watchdog::Failure> suspension_failure(RecorderTimeouts const& timeouts, Clock::time_point last_look,
    Clock::time_point recording_since, Clock::time_point now)
{
    auto const gap = now - last_look;
    if (gap < timeouts.callback_silence || recording_since > last_look)
        return std::nullopt;
    return Watchdog::Failure { RecorderErrorKind::Stalled,
        fmt::format("the process was suspended for {:.1f} s during a recording (system sleep?), so the audio has a gap "
                    "(bound {:.1f} s)",
            seconds(gap), seconds(timeouts.callback_silence)) };
}

Watchdog::Watchdog(RecorderTimeouts const& timeouts, Clock::time_point stream_start)
    : m_timeouts(timeouts)
    , m_stream_start(stream_start)
    , m_last_look(stream_start)
    , m_callbacks { .changed_at = stream_start }
    , m_progress { .changed_at = stream_start }
{
}

Watchdog::Findings Watchdog::check(Look const& look)
{
    Findings findings;
    auto const fail = [&](RecorderErrorKind kind, std::string detail) {
        findings.failure = Failure { kind, std::move(detail) };
        return findings;
    };
    auto const now = look.now;
    auto const recording = look.recording_since != Clock::never;

    if (auto suspended = suspension_failure(m_timeouts, m_last_look, look.recording_since, now)) {
        findings.failure = std::move(suspended);
        return findings;
    }
    if (auto const gap = now - m_last_look; gap >= m_timeouts.callback_silence) {
        findings.notes.push_back({ LogLevel::Info,
            fmt::format("the process was suspended for {:.1f} s while idle (system sleep?)", seconds(gap)) });
        m_stream_start += gap;
        m_callbacks.changed_at += gap;
        m_progress.changed_at += gap;
    }
    m_last_look = now;

    if (look.callbacks != m_callbacks.value) {
        if (std::exchange(m_noticed_idle_silence, false))
            findings.notes.push_back({ LogLevel::Debug,
                fmt::format("audio callbacks resumed after {:.1f} s", seconds(now - m_callbacks.changed_at)) });
        m_callbacks = { look.callbacks, now };
    }
    if (look.delivery_progress != m_progress.value)
        m_progress = { look.delivery_progress, now };

    if (look.callbacks == 0) {
        if (auto const waited = now - m_stream_start; waited >= m_timeouts.first_audio)
            return fail(RecorderErrorKind::NoAudio,
                fmt::format("no audio {:.1f} s after the stream started (bound {:.1f} s)", seconds(waited),
                    seconds(m_timeouts.first_audio)));
    } else if (recording) {
        auto const silence = now - std::max(look.recording_since, m_callbacks.changed_at);
        if (silence >= m_timeouts.callback_silence)
            return fail(RecorderErrorKind::Stalled,
                fmt::format("no audio callback for {:.1f} s during a recording, after {} callbacks (bound {:.1f} s)",
                    seconds(silence), look.callbacks, seconds(m_timeouts.callback_silence)));
    } else if (auto const silence = now - m_callbacks.changed_at;
               silence >= m_timeouts.callback_silence && !std::exchange(m_noticed_idle_silence, true)) {
        findings.notes.push_back({ LogLevel::Debug,
            fmt::format(
                "no audio callbacks for {:.1f} s while idle (system sleep?); not a failure unless it lasts into "
                "a recording",
                seconds(silence)) });
    }

    if (auto const stall = now - m_progress.changed_at; stall >= m_timeouts.delivery_progress)
        return fail(RecorderErrorKind::SinkStalled,
            fmt::format("the delivery thread made no progress for {:.1f} s (bound {:.1f} s)", seconds(stall),
                seconds(m_timeouts.delivery_progress)));
    return findings;
}

}
