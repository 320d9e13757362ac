#include "libs/shell/commands.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace sorvek {
struct Counter {
    int value = 0;
};
template<>
constexpr std::string_view state_key<Counter> = "counter";
}

namespace {

int g_ran = 0;

Result<std::uint64_t> add(State<Counter> counter, std::uint16_t by)
{
    ++g_ran;
    counter->value += by;
    return counter->value;
}

Command const table[] = {
    command("say_nothing", "", {}, [] { ++g_ran; }),
    command("repeat_text", "", { "some_text", "times" },
        [](std::string text, std::optional<std::uint32_t> times) {
            ++g_ran;
            std::string repeated;
            for (auto i = times.value_or(2); i > 0; --i)
                repeated += text;
            return repeated;
        }),
    command("set_key", "", { secret("api_key") }, [](std::string) { ++g_ran; }),
    command("set_words", "", { "words" },
        [](Shell&, std::vector<std::string> words) -> Result<> {
            return words.empty() ? fail("No words") : Result<> {};
        }),
    command("add", "", { "by" }, add),
    task("add_later", "", { "by" }, add),
    command("throw", "", {},
        [](Shell& shell) -> Result<> {
            shell.emit("before", "1");
            throw std::runtime_error("not for pages");
        }),
    task("throw_later", "", {}, []() -> bool { throw 1; }),
};

// Dispatches one command and gives its reply, with the events that came before it.
std::string call(Shell& shell, std::string command, std::optional<std::string> arguments)
{
    CommandDispatcher const dispatcher { shell, table };
    std::string seen;
    auto const watching = shell.watch_events([&](ShellEvent const& event) { seen += event.name + " "; });
    shell.run([&] {
        dispatcher.dispatch_invoke({ std::move(command), std::move(arguments), [&](CommandReply reply) {
                                        seen += reply ? *reply : "error: " + reply.error();
                                        shell.request_exit(0);
                                    } });
    });
    return seen;
}

TEST(Commands, Replies)
{
    struct Case {
        char const* command;
        std::optional<std::string> arguments;
        char const* reply;
        bool ran;
    };
    Case const cases[] = {
        { "say_nothing", "{}", "null", true },
        { "say_nothing", "not even JSON", "null", true },
        { "say_nothing", {}, "null", true },
        { "Say_nothing", "{}", "error: Command Say_nothing not found", false },
        { "say_nothing ", "{}", "error: Command say_nothing  not found", false },
        { "repeat_text", R"({"someText":"é","other":[1]})", R"("éé")", true },
        { "repeat_text", R"({"someText":"a","times":null})", R"("aa")", true },
        { "repeat_text", R"({"times":3,"someText":"a"})", R"("aaa")", true },
        { "repeat_text", R"({"some_text":"a"})",
            "error: invalid args `someText` for command `repeat_text`: command repeat_text missing required key "
            "someText",
            false },
        { "repeat_text", "[]",
            "error: invalid args `someText` for command `repeat_text`: command repeat_text missing required key "
            "someText",
            false },
        { "repeat_text", {},
            "error: invalid args `someText` for command `repeat_text`: command repeat_text expected a value for key "
            "someText but the IPC call used a bytes payload",
            false },
        { "repeat_text", R"({"someText":5,"times":"x"})",
            "error: invalid args `someText` for command `repeat_text`: invalid type: integer `5`, expected a string",
            false },
        { "set_key", R"({"apiKey":12345})",
            "error: invalid args `apiKey` for command `set_key`: invalid type: integer, expected a string", false },
        { "set_words", R"({"words":[]})", "error: No words", false },
        { "set_words", R"({"words":["a"]})", "null", false },
        { "add", R"({"by":3})",
            "error: state not managed for field `counter` on command `add`. You must call `.manage()` before using "
            "this command",
            false },
        { "throw", "{}", "before error: Command throw ended without a reply", false },
        { "throw_later", "{}", "error: Command throw_later ended without a reply", false },
    };
    for (auto const& c : cases) {
        Shell shell;
        g_ran = 0;
        EXPECT_EQ(call(shell, c.command, c.arguments), c.reply) << c.command;
        EXPECT_EQ(g_ran, c.ran) << c.command;
    }
}

TEST(Commands, ReachManagedStateOnBothRoads)
{
    for (auto const* const name : { "add", "add_later" }) {
        Shell shell;
        shell.manage(std::make_shared<Counter>(4));
        EXPECT_EQ(call(shell, name, R"({"by":3})"), "7");
    }
}

}
