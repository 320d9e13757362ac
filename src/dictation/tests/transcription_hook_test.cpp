#include "src/dictation/transcription_hook.h"

#include "libs/base/log.h"
#include "libs/platform/fake/user_folders.h"

#include <csignal>
#include <thread>

#include <gmock/gmock.h>

namespace sorvek {
namespace {
    using namespace std::chrono_literals;

    struct LastLine : LogSink {
        std::string line;
        bool passes(LogLevel, std::string_view) const override { return true; }
        void write(LogRecord const& record) override { line = record.message; }
    };

    class TranscriptionHook : public testing::Test {
    protected:
        TranscriptionHook()
        {
            std::signal(SIGPIPE, SIG_IGN); // as in the program
            std::filesystem::create_directories(hook.parent_path());
            set_log_sinks({ log });
        }
        ~TranscriptionHook() override { set_log_sinks({}); }

        void write_hook(std::string const& script)
        {
            write_file(hook, "#!/bin/sh\n" + script).value();
            std::filesystem::permissions(hook, std::filesystem::perms::owner_all);
            log->line.clear();
        }

        std::string apply(std::string text, std::stop_token const& stop = {}, Clock::duration limit = 30s)
        {
            return apply_transcription_hook(std::move(text), find_transcription_hook(shell), stop, limit);
        }

        FakeUserFolders const user;
        std::filesystem::path const hook = *data_folder() / "hooks" / "transcription";
        std::shared_ptr<LastLine> log = std::make_shared<LastLine>();
        Shell shell;
    };

    TEST_F(TranscriptionHook, ChangesTheTextOrLeavesIt)
    {
        std::string const text = "so we meet at ten", long_text(1 << 20, 'a');
        struct Case {
            char const* name;
            char const* script;
            std::string output;
            char const* reason = ""; // in the log
            std::string input = "so we meet at ten";
        };
        Case const cases[] = {
            { "changed", "tr a-z A-Z", "SO WE MEET AT TEN" },
            { "loses one line feed and no more", R"(printf ' a\r\n\n')", " a\r\n" },
            { "made empty", "cat >/dev/null", "" },
            { "no UTF-8", R"(printf '\377')", "\uFFFD" },
            { "control characters", R"(printf 'a\0b\033\tc')", "ab\tc" },
            { "a long one, echoed while it is read", "cat", long_text, "", long_text },
            { "not read at all", "echo other", "other", "", long_text },
            { "a helper stays behind", "sleep 60 & tr a-z A-Z", "SO WE MEET AT TEN" },
            { "fails", "echo ' bad input' >&2; exit 2", text, "exited with exit code: 2: bad input" },
            { "fails with the text", "cat >&2; exit 1", text, "exited with exit code: 1: [REDACTED]" },
            { "never ends", "yes", text, "its output doesn't end" },
            { "nothing to change", "echo other", "", "", "" },
        };
        for (auto const& c : cases) {
            write_hook(c.script);
            EXPECT_TRUE(apply(c.input) == c.output) << c.name;
            EXPECT_EQ(
                log->line, *c.reason ? fmt::format("Transcription hook failed, using original text: {}", c.reason) : "")
                << c.name;
        }
    }

    TEST_F(TranscriptionHook, MayHangOrBeMissing)
    {
        EXPECT_EQ(apply("text"), "text");
        write_hook("sleep 60");
        EXPECT_EQ(apply("text", {}, 100ms), "text");
        EXPECT_THAT(log->line, testing::EndsWith("timed out"));

        std::stop_source stop;
        std::jthread const user { [&] {
            std::this_thread::sleep_for(50ms);
            stop.request_stop();
        } };
        auto const start = Clock::now();
        EXPECT_EQ(apply("text", stop.get_token()), "text");
        EXPECT_LT(Clock::now() - start, 20s);

        std::filesystem::remove(hook);
        std::filesystem::create_directory(hook);
        log->line.clear();
        EXPECT_EQ(apply("text"), "text");
        EXPECT_EQ(log->line, "");
    }

    TEST_F(TranscriptionHook, TheTextWaitsForNoDiskThatHangs)
    {
        auto [answer, hook] = make_reply<std::filesystem::path>();
        EXPECT_EQ(apply_transcription_hook("text", std::move(hook), {}), "text");
        EXPECT_THAT(log->line, testing::StartsWith("The disk doesn't say"));
    }
}
}
