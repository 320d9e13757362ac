#pragma once
#include "libs/base/clock.h"
#include "libs/base/log.h"
#include "libs/recorder/records.h"

namespace sorvek::recorder {

// Tells from counters and times whether an open microphone still works. It reads no clock and does nothing itself.
class Watchdog {
public:
    struct Look {
        Clock::time_point now;
        std::uint64_t callbacks;           // of the audio callback, since the stream started
        std::uint64_t delivery_progress;   // of the delivery thread
        Clock::time_point recording_since; // Clock::never without a recording
    };
    struct Failure {
        RecorderErrorKind kind;
        std::string detail;
        bool operator==(Failure const&) const = default;
    };
    struct Note {
        LogLevel level;
        std::string text;
        bool operator==(Note const&) const = default;
    };
    struct Findings {
        std::optional<Failure> failure {};
        std::vector<Note> notes {}; // for the log
        bool operator==(Findings const&) const = default;
    };

    Watchdog(RecorderTimeouts const&, Clock::time_point stream_start);

    // Call it every poll_period: a longer gap means that the machine slept. Of no use after a failure.
    Findings check(Look const&);

private:
    struct Counter {
        std::uint64_t value = 0;
        Clock::time_point changed_at;
    };

    RecorderTimeouts m_timeouts;
    Clock::time_point m_stream_start;
    Clock::time_point m_last_look;
    Counter m_callbacks;
    Counter m_progress;
    bool m_noticed_idle_silence = false;
};

// The failure of a recording across which the process stood still, which leaves a hole in the audio.
std::optional<Watchdog::Failure> suspension_failure(
    RecorderTimeouts const&, Clock::time_point last_look, Clock::time_point recording_since, Clock::time_point now);

}
