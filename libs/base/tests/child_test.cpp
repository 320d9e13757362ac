#include "libs/base/child.h"

#include <csignal>

#include <gtest/gtest.h>
#include <unistd.h>

namespace sorvek {
namespace {
    using namespace std::chrono_literals;
    using Stream = ChildOptions::Stream;

    Result<Child> shell(char const* script, ChildOptions const& options = {})
    {
        return Child::start("sh", { "-c", script }, options);
    }

    TEST(Child, TellsHowItEnded)
    {
        struct Case {
            char const* script;
            std::uint32_t code;
        };
        for (auto const& c : { Case { "exit 7", 7 }, Case { "kill -KILL $$", 1 }, Case { "kill -SEGV $$", 0xc0000005 },
                 Case { "kill -ABRT $$", 0xc0000409 }, Case { "kill -TERM $$", 143 } }) {
            auto const child = shell(c.script);
            ASSERT_TRUE(child);
            ASSERT_TRUE(child->wait());
            EXPECT_EQ(child->wait()->code(), c.code) << c.script;
            EXPECT_EQ(child->poll()->code(), c.code) << "the status stays known: " << c.script;
        }
        EXPECT_EQ(Child::start("/no/such/program", {}).error().kind, Error::Kind::NotFound);
    }

    TEST(Child, GetsNothingButItsStreamsAndVariables)
    {
        FileDescriptor const leaked { dup(STDOUT_FILENO) }; // Not close-on-exec.
        signal(SIGPIPE, SIG_IGN);
        auto child = shell("read line; echo $line $WORD; ls /proc/self/fd | wc -l; kill -PIPE $$",
            { .input = Stream::Pipe, .output = Stream::Pipe, .environment = { { "WORD", "two" } } });
        ASSERT_TRUE(child);
        ASSERT_TRUE(write_all(child->take_input().get(), "one\n"));
        std::string output;
        auto const pipe = child->take_output();
        for (char buffer[256]; auto const count = read(pipe.get(), buffer, sizeof buffer);)
            output.append(buffer, static_cast<std::size_t>(count));
        EXPECT_EQ(output, "one two\n4\n"); // Its three, and the one that ls reads.
        EXPECT_FALSE(child->take_output());
        EXPECT_EQ(child->wait()->signal, SIGPIPE) << "ignored by us, not by it";
    }

    TEST(Child, IsGoneWithItsLastCopy)
    {
        int pid = 0;
        {
            auto const child = shell("exec sleep 60");
            ASSERT_TRUE(child);
            pid = child->pid();
            EXPECT_FALSE(child->wait(Clock::in(10ms)));
        }
        EXPECT_EQ(kill(pid, 0), -1);
    }
}
}
