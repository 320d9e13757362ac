#include "libs/shell/shell.h"

#include <csignal>

#include <gtest/gtest.h>

using namespace sorvek;
using namespace std::chrono_literals;

namespace {

// What one thread sends arrives in its order, whether it is an event or a function; events emitted before a reply are
// there before it.
TEST(Shell, KeepsTheOrderOfEachThread)
{
    constexpr int threads = 4;
    constexpr int rounds = 5000;
    Shell shell;
    std::vector<int> next(threads);
    int wrong = 0;
    int ended = 0;
    auto const see = [&](int thread, int number) { wrong += next[thread]++ != number; };
    auto const listening = shell.listen("step", [&](std::string const& json) {
        auto const value = std::stoi(json);
        see(value % threads, value / threads);
    });
    auto const code = shell.run([&] {
        for (int thread = 0; thread < threads; ++thread) {
            shell.spawn([&, thread] {
                for (int i = 0; i < rounds; i += 2) {
                    shell.emit("step", std::to_string(i * threads + thread));
                    shell.post_to_main([&, thread, i] { see(thread, i + 1); });
                }
                shell.post_to_main([&] {
                    if (++ended == threads)
                        shell.request_exit(7);
                });
            });
        }
    });
    EXPECT_EQ(code, 7);
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(next, std::vector<int>(threads, rounds));
}

TEST(Shell, SendsEventsForOneWindowToItsPageOnly)
{
    Shell shell;
    std::vector<std::string> watched;
    int heard = 0;
    auto const watching = shell.watch_events([&](ShellEvent const& e) { watched.push_back(e.window + "/" + e.name); });
    auto const listening = shell.listen("hide", [&](std::string const&) { ++heard; });
    auto undone = shell.listen("hide", [&](std::string const&) { heard += 100; });
    shell.run([&] {
        shell.emit_to("overlay", "hide", "null");
        shell.emit("hide", "null");
        undone.undo();
        shell.post_to_main([&] { shell.request_exit(0); });
    });
    EXPECT_EQ(watched, (std::vector<std::string> { "overlay/hide", "/hide" }));
    EXPECT_EQ(heard, 1);
}

TEST(Shell, RunsTimersInTheOrderOfTheirTimes)
{
    Shell shell;
    std::string order;
    std::vector<Registration> timers;
    auto const start = Clock::now();
    Clock::time_point last;
    shell.run([&] {
        timers.push_back(shell.after(30ms, [&] {
            last = Clock::now();
            shell.request_exit(0);
        }));
        timers.push_back(shell.after(20ms, [&] { order += 'c'; }));
        timers.push_back(shell.after(-1s, [&] { order += 'a'; }));
        timers.push_back(shell.after(10ms, [&] {
            order += 'b';
            timers[4].undo();
        }));
        timers.push_back(shell.after(15ms, [&] { order += '!'; }));
        timers.push_back(shell.after(Clock::duration::max(), [&] { order += '!'; }));
    });
    EXPECT_EQ(order, "abc");
    EXPECT_GE(last - start, 30ms);
}

TEST(Shell, GoesOnAfterAnException)
{
    Shell shell;
    auto const listening = shell.listen("fault", [](std::string const&) { throw std::runtime_error("a listener"); });
    EXPECT_EQ(shell.run([&] {
        shell.emit("fault", "null");
        shell.post_to_main([] { throw std::runtime_error("a function"); });
        shell.post_to_main([&] { shell.request_exit(3); });
    }),
        3);
}

TEST(Shell, ManagesOneObjectOfEachType)
{
    struct First {
        std::string& log;
        ~First() { log += "first "; }
    };
    struct Second {
        std::string& log;
        ~Second() { log += "second "; }
    };
    std::string log;
    {
        Shell shell;
        EXPECT_EQ(shell.find<First>(), nullptr);
        auto const first = std::make_shared<First>(log);
        EXPECT_TRUE(shell.manage(first));
        EXPECT_TRUE(shell.manage(std::make_shared<Second>(log)));
        std::string dropped;
        EXPECT_FALSE(shell.manage(std::make_shared<First>(dropped)));
        EXPECT_EQ(dropped, "first ");
        EXPECT_EQ(shell.find<First>(), first);
    }
    EXPECT_EQ(log, "second first "); // What was built on others goes before them.
}

struct Noisy {
    ~Noisy() { std::fputs("destructor ", stderr); }
};

// All of exit_now's promises at once, on a thread that isn't the main one.
TEST(ShellDeathTest, ExitNowEndsWithoutDestructors)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(
        {
            Shell shell;
            Noisy noisy;
            shell.manage(std::make_shared<Noisy>());
            shell.at_end([] { std::fputs("first", stderr); }).keep();
            shell.at_end([] { throw 1; }).keep();
            shell.at_end([] { std::fputs("last ", stderr); }).keep();
            shell.at_end([] { std::fputs("never ", stderr); }).undo();
            shell.run([&] { shell.spawn([&] { shell.exit_now(5); }); });
        },
        testing::ExitedWithCode(5), "^last first$");
}

TEST(ShellDeathTest, ExitNowDoesNotWaitForever)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto const start = Clock::now();
    EXPECT_EXIT(
        {
            Shell shell;
            shell.at_end([] { std::this_thread::sleep_for(1h); }).keep();
            shell.exit_now(0);
        },
        testing::ExitedWithCode(0), "");
    EXPECT_LT(Clock::now() - start, 20s);
}

TEST(ShellDeathTest, ASignalIsAnOrderlyEnd)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto const end_by = [](int signal) {
        Shell shell;
        shell.at_end([] { std::fputs("saved", stderr); }).keep();
        shell.exit_now(shell.run([=] { kill(getpid(), signal); }));
    };
    EXPECT_EXIT(end_by(SIGTERM), testing::ExitedWithCode(128 + SIGTERM), "^saved$");
    EXPECT_EXIT(end_by(SIGHUP), testing::ExitedWithCode(128 + SIGHUP), "^saved$") << "the terminal was closed";
    EXPECT_EXIT(
        {
            signal(SIGHUP, SIG_IGN); // as nohup does
            Shell shell;
            shell.exit_now(shell.run([&] {
                kill(getpid(), SIGHUP);
                shell.request_exit(0);
            }));
        },
        testing::ExitedWithCode(0), "");
}

}
