#include "libs/base/channel.h"
#include "libs/base/log.h"
#include "libs/base/thread.h"

#include <mutex>

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using namespace std::chrono_literals;

    struct MemoryLog : LogSink {
        bool passes(LogLevel, std::string_view) const override { return true; }
        void write(LogRecord const& record) override
        {
            std::lock_guard const lock { mutex };
            messages.emplace_back(record.message);
        }
        std::mutex mutex;
        std::vector<std::string> messages;
    };

    TEST(Thread, KeepsAnExceptionToItself)
    {
        auto const log = std::make_shared<MemoryLog>();
        set_log_sinks({ log });
        start_thread("transcribe-worker-in", [](std::stop_token) { throw std::runtime_error { "no luck" }; })->join();
        set_log_sinks({});
        ASSERT_EQ(log->messages.size(), 1u);
        EXPECT_EQ(log->messages[0], "Thread \"transcribe-worker-in\" ended by an exception: no luck");
    }

    TEST(Thread, IsAskedToStopAtItsEnd)
    {
        auto [answer, stopped] = make_reply<bool>();
        {
            auto const thread = start_thread("waiter", [answer = std::move(answer)](std::stop_token stop) mutable {
                auto [sender, receiver] = make_channel<int>();
                answer(receiver.receive(Clock::in(60s), stop).error() == WaitFailure::Stopped);
            });
        }
        EXPECT_EQ(stopped.wait(), true);
    }

    TEST(TaskPool, ABlockedTaskKeepsNobodyWaiting)
    {
        constexpr int count = 20;
        TaskPool pool { "pool" };
        // Each task waits for the one that is started after it.
        auto [first, previous] = make_reply<int>();
        std::optional<Answer<int>> next { std::move(first) };
        for (int i = 0; i < count; ++i) {
            auto [answer, pending] = make_reply<int>();
            ASSERT_TRUE(pool.run([next = std::move(*next), pending = std::move(pending)]() mutable {
                next(pending.wait(Clock::in(30s)).value_or(-1) + 1);
            }));
            next.emplace(std::move(answer));
        }
        (*next)(0);
        EXPECT_EQ(previous.wait(Clock::in(30s)), count);
    }
}
}
