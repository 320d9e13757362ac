#include "src/start/cli.h"

#include <functional>
#include <vector>

#include <gmock/gmock.h>

namespace sorvek {

using testing::HasSubstr;

namespace {
    std::expected<CliArgs, CliEnd> parse(std::vector<char const*> arguments, std::size_t columns = 0)
    {
        arguments.insert(arguments.begin(), "/opt/bin/dictate");
        return parse_cli_args(arguments, columns);
    }
}

TEST(Cli, Accepts)
{
    struct Case {
        std::vector<char const*> arguments;
        CliArgs expected;
    };
    Case const cases[] = {
        { {}, {} },
        { { "--start-hidden", "--no-tray", "--debug" }, { .start_hidden = true, .no_tray = true, .debug = true } },
        { { "--toggle-transcription", "--cancel" }, { .toggle_transcription = true, .cancel = true } },
        { { "--toggle-post-process" }, { .toggle_post_process = true } },
        { { "-f", "a b.wav" }, { .transcribe_file = "a b.wav" } },
        { { "-fa.wav" }, { .transcribe_file = "a.wav" } },
        { { "--transcribe-file=\xff=.wav" }, { .transcribe_file = "\xff=.wav" } },
        { { "--transcribe-file", "-" }, { .transcribe_file = "-" } },
        { { "--model", "größe", "--json" }, { .model = "größe", .json = true } },
        { { "--model=--json" }, { .model = "--json" } },
        { { "--repeat", "+3", "--device-index=0" }, { .device_index = 0, .repeat = 3 } },
        { { "--repeat=18446744073709551615" }, { .repeat = 18446744073709551615u } },
        { { "--list-models", "--list-devices" }, { .list_devices = true, .list_models = true } },
    };
    for (auto const& c : cases) {
        auto const args = parse(c.arguments);
        ASSERT_TRUE(args) << testing::PrintToString(c.arguments) << args.error().text;
        EXPECT_EQ(*args, c.expected) << testing::PrintToString(c.arguments);
    }
}

TEST(Cli, Refuses)
{
    struct Case {
        std::vector<char const*> arguments;
        char const* problem;
    };
    Case const cases[] = {
        { { "--version" }, "'--version'" },
        { { "-V" }, "'-V'" },
        { { "--list-dev" }, "'--list-dev'" },
        { { "--debug", "--transcribe-worker" }, "'--transcribe-worker'" },
        { { "file.wav" }, "'file.wav'" },
        { { "--", "--debug" }, "'--'" },
        { { "" }, "''" },
        { { "--debug", "--debug" }, "'--debug' cannot be used multiple times" },
        { { "--model", "a", "--model=b" }, "'--model <MODEL>' cannot be used multiple times" },
        { { "--debug=yes" }, "'yes'" },
        { { "--model" }, "required for '--model <MODEL>'" },
        { { "--model", "--json" }, "required for '--model <MODEL>'" },
        { { "--model=\xff" }, "UTF-8" },
        { { "--repeat=-1" }, "invalid value '-1' for '--repeat <N>': invalid digit" },
        { { "--repeat", "1.5" }, "invalid digit" },
        { { "--repeat", " 1" }, "invalid digit" },
        { { "--repeat", "1 " }, "invalid digit" },
        { { "--repeat=+" }, "invalid digit" },
        { { "--repeat=" }, "empty string" },
        { { "--device-index", "18446744073709551616" }, "too large" },
    };
    for (auto const& c : cases) {
        auto const args = parse(c.arguments);
        ASSERT_FALSE(args) << testing::PrintToString(c.arguments);
        EXPECT_EQ(args.error().exit_code, 2);
        EXPECT_THAT(args.error().text, HasSubstr(c.problem));
        EXPECT_THAT(args.error().text, HasSubstr("Usage: dictate "));
    }
}

TEST(Cli, Help)
{
    auto const help = parse({ "--debug", "-h", "--bogus" });
    ASSERT_FALSE(help);
    EXPECT_EQ(help.error().exit_code, 0);
    EXPECT_THAT(help.error().text, HasSubstr("-f, --transcribe-file <WAV>\n"));
    EXPECT_THAT(help.error().text, HasSubstr("path as the app — no mic, no silence removal"));

    auto text = parse({ "--help" }, 60).error().text;
    for (std::size_t end; (end = text.find('\n')) != std::string::npos; text.erase(0, end + 1))
        EXPECT_LE(end, 60u + 2) << text.substr(0, end); // The dash has three bytes.
}

}
