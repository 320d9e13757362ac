#include "libs/base/channel.h"
#include "libs/base/thread.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using namespace std::chrono_literals;

    TEST(Channel, TellsWhyAWaitEnded)
    {
        auto [sender, receiver] = make_channel<std::string>(1);
        EXPECT_EQ(receiver.try_receive().error(), WaitFailure::TooLate);
        EXPECT_TRUE(sender.try_send("first"));

        std::string kept = "second";
        EXPECT_EQ(sender.send(std::move(kept), Clock::in(1ms)).error(), WaitFailure::TooLate);
        EXPECT_EQ(kept, "second") << "what was not sent stays with the caller";

        std::stop_source stop;
        stop.request_stop();
        EXPECT_EQ(sender.send(std::move(kept), Clock::never, stop.get_token()).error(), WaitFailure::Stopped);

        EXPECT_EQ(receiver.receive(), "first");
        {
            auto const last = std::move(sender);
        }
        EXPECT_EQ(receiver.receive().error(), WaitFailure::Closed);
    }

    TEST(Channel, WakesASenderWhoseReceiverGoes)
    {
        auto [sender, receiver] = make_channel<int>(1);
        ASSERT_TRUE(sender.try_send(1));
        std::optional<Receiver<int>> other { std::move(receiver) };
        auto const thread = start_thread("closer", [&](std::stop_token) { other.reset(); });
        EXPECT_EQ(sender.send(2).error(), WaitFailure::Closed);
    }

    TEST(Channel, HandsBackWhatWasSentBeforeItClosed)
    {
        auto [sender, receiver] = make_channel<int>();
        ASSERT_TRUE(sender.send(1));
        EXPECT_EQ(receiver.close(), std::deque { 1 });
        EXPECT_EQ(sender.send(2).error(), WaitFailure::Closed);
    }

    TEST(Channel, KeepsTheOrderOfEachOfManySenders)
    {
        auto [sender, receiver] = make_channel<std::pair<int, int>>(3);
        std::vector<Thread> threads;
        for (int id = 0; id < 4; ++id)
            threads.push_back(*start_thread("sender", [id, sender = sender](std::stop_token) {
                for (int i = 0; i < 1000; ++i)
                    (void)sender.send({ id, i });
            }));
        std::array<int, 4> next {};
        for (int i = 0; i < 4000; ++i) {
            auto const item = receiver.receive();
            ASSERT_TRUE(item);
            ASSERT_EQ(item->second, next[static_cast<std::size_t>(item->first)]++);
        }
    }

    TEST(Reply, IsClosedWhenDroppedUnanswered)
    {
        auto [answer, pending] = make_reply<int>();
        {
            auto const dropped = std::move(answer);
        }
        EXPECT_EQ(pending.wait().error(), WaitFailure::Closed);

        auto [second, second_pending] = make_reply<int>();
        EXPECT_TRUE(second(7));
        EXPECT_FALSE(second(8)) << "one answer only";
        EXPECT_EQ(second_pending.wait(), 7);
    }
}
}
