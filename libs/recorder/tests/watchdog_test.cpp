#include "libs/recorder/watchdog.h"

#include <gtest/gtest.h>

namespace sorvek::recorder {
namespace {
    using namespace std::chrono_literals;
    using enum RecorderErrorKind;

    TEST(Watchdog, Check)
    {
        Clock::time_point const t0 { 100s };
        auto const idle = Clock::never;
        struct Look {
            Clock::duration at; // since the stream started
            std::uint64_t callbacks, progress;
            Clock::time_point recording_since;
        };
        struct Case {
            char const* name;
            std::vector<Look> looks; // Less than 5 s apart while the machine is awake.
            Watchdog::Findings last;
        };
        Case const cases[] = {
            { "all is well", { { 4s, 5, 5, t0 }, { 8s, 10, 10, t0 }, { 12s, 15, 15, t0 } }, {} },
            { "no audio yet", { { 4s, 0, 1, idle }, { 8s, 0, 2, idle }, { 9s, 0, 3, idle } }, {} },
            { "never any audio", { { 4s, 0, 1, idle }, { 8s, 0, 2, idle }, { 10s, 0, 3, idle } },
                { .failure { { NoAudio, "no audio 10.0 s after the stream started (bound 10.0 s)" } } } },
            { "audio stops during a recording", { { 1s, 7, 1, t0 }, { 5s, 7, 2, t0 }, { 6s, 7, 3, t0 } },
                { .failure { { Stalled,
                    "no audio callback for 5.0 s during a recording, after 7 callbacks (bound 5.0 s)" } } } },
            { "silence before the recording doesn't count",
                { { 1s, 7, 1, idle }, { 4s, 7, 2, t0 + 4s }, { 8s, 7, 3, t0 + 4s } }, {} },
            { "audio stops while idle", { { 1s, 7, 1, idle }, { 5s, 7, 2, idle }, { 6s, 7, 3, idle } },
                { .notes { { LogLevel::Debug,
                    "no audio callbacks for 5.0 s while idle (system sleep?); not a failure unless it lasts into a "
                    "recording" } } } },
            { "which is told once", { { 1s, 7, 1, idle }, { 5s, 7, 2, idle }, { 6s, 7, 3, idle }, { 7s, 7, 4, idle } },
                {} },
            { "audio resumes", { { 1s, 7, 1, idle }, { 5s, 7, 2, idle }, { 6s, 7, 3, idle }, { 7s, 8, 4, idle } },
                { .notes { { LogLevel::Debug, "audio callbacks resumed after 6.0 s" } } } },
            { "a sink hangs", { { 1s, 1, 1, t0 }, { 5s, 2, 1, t0 }, { 9s, 3, 1, t0 }, { 11s, 4, 1, t0 } },
                { .failure { { SinkStalled, "the delivery thread made no progress for 10.0 s (bound 10.0 s)" } } } },
            { "the machine sleeps during a recording", { { 1s, 7, 1, t0 + 1s }, { 31s, 7, 1, t0 + 1s } },
                { .failure { { Stalled,
                    "the process was suspended for 30.0 s during a recording (system sleep?), so the audio has a gap "
                    "(bound 5.0 s)" } } } },
            { "the machine sleeps while idle", { { 1s, 7, 1, idle }, { 31s, 7, 1, idle } },
                { .notes { { LogLevel::Info, "the process was suspended for 30.0 s while idle (system sleep?)" } } } },
            { "and a recording starts as it wakes", { { 1s, 7, 1, idle }, { 31s, 7, 1, t0 + 31s } },
                { .notes { { LogLevel::Info, "the process was suspended for 30.0 s while idle (system sleep?)" } } } },
            { "sleep counts against no limit", { { 1s, 0, 1, idle }, { 31s, 0, 1, idle }, { 35s, 0, 1, idle } }, {} },
        };
        for (auto const& c : cases) {
            Watchdog watchdog { {}, t0 };
            Watchdog::Findings findings;
            for (auto const& look : c.looks) {
                ASSERT_FALSE(findings.failure) << c.name;
                findings = watchdog.check({ t0 + look.at, look.callbacks, look.progress, look.recording_since });
            }
            EXPECT_EQ(findings, c.last) << c.name;
        }
    }
}
}
