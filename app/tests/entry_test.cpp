#include "libs/base/child.h"
#include "libs/platform/folders.h"

#include <gmock/gmock.h>

namespace sorvek {

namespace {
    std::string read_to_end(FileDescriptor const& pipe)
    {
        return read_file("/dev/fd/" + std::to_string(pipe.get())).value();
    }
}

// What ends at the command line must not touch the user's folders, nor the log of a program that runs.
TEST(Entry, EndsAtTheCommandLine)
{
    struct Case {
        std::vector<std::string> arguments;
        std::uint32_t code;
        bool on_output; // else on standard error
    };
    Case const cases[] = {
        { { "--help" }, 0, true },
        { { "--list-models", "-h" }, 0, true },
        { { "--version" }, 2, false },
        { { "--list-models", "--transcribe-worker" }, 2, false },
    };
    auto const home = std::filesystem::path { testing::TempDir() } / "entry-test";
    remove_all(home);
    create_directories(home);
    ChildOptions const options {
        .output = ChildOptions::Stream::Pipe,
        .errors = ChildOptions::Stream::Pipe,
        .environment = { { "HOME", home }, { "XDG_STATE_HOME", home }, { "XDG_DATA_HOME", home } },
    };
    for (auto const& c : cases) {
        auto child = Child::start(executable_folder() / "../sorvek", c.arguments, options).value();
        auto const output = read_to_end(child.take_output());
        auto const errors = read_to_end(child.take_errors());
        EXPECT_EQ(child.wait()->code(), c.code) << testing::PrintToString(c.arguments);
        EXPECT_NE(output.empty(), c.on_output) << output;
        EXPECT_EQ(errors.empty(), c.on_output) << errors;
        EXPECT_TRUE(is_empty(home)) << testing::PrintToString(c.arguments);
    }
    remove_all(home);
}

TEST(Entry, OpensNoWindowOnlyToCancel)
{
    auto const home = std::filesystem::path { testing::TempDir() } / "cancel-test";
    ASSERT_TRUE(make_private_folder(home));
    ChildOptions const options {
        .output = ChildOptions::Stream::Null,
        .errors = ChildOptions::Stream::Null,
        .environment = { { "HOME", home }, { "XDG_STATE_HOME", home }, { "XDG_DATA_HOME", home },
            { "XDG_RUNTIME_DIR", home }, { "DISPLAY", "" } },
    };
    for (auto const* const option : { "--cancel", "--read-aloud" }) // Without a display, a start would fail.
        EXPECT_EQ(Child::start(executable_folder() / "../sorvek", { option }, options).value().wait()->code(), 0);
    remove_all(home);
}

}
