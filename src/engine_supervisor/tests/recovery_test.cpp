#include "src/engine_supervisor/recovery.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using namespace std::chrono_literals;
    using enum WorkerError::Kind;

    constexpr std::size_t second = 16000;

    TEST(Recovery, LongAudioHasMoreTime)
    {
        WorkerLimits const limits;
        EXPECT_EQ(run_limit(limits, true, 90 * second), 900s);
        EXPECT_EQ(run_limit(limits, false, 90 * second), 1800s);
        EXPECT_EQ(run_limit(limits, true, 2 * second), 60s);
        EXPECT_EQ(run_limit(limits, false, 2 * second), 300s);
        EXPECT_EQ(stream_limit(limits, true, second / 2, 2000), 30s);
        EXPECT_EQ(stream_limit(limits, true, second, 4000), 50s);
        EXPECT_EQ(stream_limit(limits, false, second, 9000), 200s);
        EXPECT_EQ(stream_limit(limits, false, second, -5000), 120s);
    }

    // A transcription whose workers fail one after the other, and what becomes of it after each failure.
    struct Step {
        WorkerError::Kind failure;
        Retry next;
    };
    struct Case {
        char const* name;
        bool starts_on_gpu;
        bool is_pinned;
        std::vector<Step> steps;
        bool gpu_unavailable_at_the_end;
    };

    TEST(Recovery, EverySequenceOfFailuresEnds)
    {
        using enum Retry;
        Case const cases[] = {
            { "a GPU crash moves to the CPU", true, false, { { Crashed, OnFreshWorker }, { Crashed, GiveUp } }, true },
            { "so does a hang", true, false, { { Timeout, OnFreshWorker }, { Timeout, GiveUp } }, true },
            { "a backend failure is tolerated once", true, false,
                { { Backend, OnFreshGpuWorker }, { Backend, OnFreshWorker }, { Crashed, GiveUp } }, true },
            { "a tolerated failure, then a crash", true, false,
                { { Backend, OnFreshGpuWorker }, { Crashed, OnFreshWorker }, { Backend, GiveUp } }, true },
            { "on the CPU a crash gets one more try", false, false, { { Crashed, OnFreshWorker }, { Crashed, GiveUp } },
                false },
            { "a hang on the CPU doesn't", false, false, { { Timeout, GiveUp } }, false },
            { "nor a backend failure", false, false, { { Backend, GiveUp } }, false },
            { "a pinned GPU stays, and fails", true, true, { { Crashed, GiveUp } }, false },
            { "also at its first backend failure", true, true, { { Backend, GiveUp } }, false },
            { "a pinned CPU", false, true, { { Crashed, GiveUp } }, false },
        };
        for (auto const& c : cases) {
            bool unavailable = false, strike = false, retried = false;
            for (auto const& step : c.steps) {
                auto const verdict = judge_gpu(step.failure, c.starts_on_gpu && !unavailable, strike, c.is_pinned);
                strike |= verdict == GpuVerdict::Tolerated;
                unavailable |= verdict == GpuVerdict::Unavailable;
                auto const next = next_try(step.failure, verdict, c.is_pinned, unavailable, retried);
                EXPECT_EQ(next, step.next) << c.name;
                retried |= next == OnFreshWorker;
            }
            EXPECT_EQ(unavailable, c.gpu_unavailable_at_the_end) << c.name;
        }
    }
}
}
