#include "libs/base/child.h"
#include "libs/base/tests/temporary_folder.h"
#include "libs/platform/folders.h"
#include "libs/platform/single_instance.h"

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
    TemporaryFolder const folder;
    auto const& home = folder.path();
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
}

// Their disk may hang, and some desktops start the program for each press of a shortcut.
TEST(Entry, ReachesTheRunningProgramWithoutTheUsersFolders)
{
    TemporaryFolder const home, runtime;
    setenv("XDG_RUNTIME_DIR", runtime.path().c_str(), 1);
    unsetenv("DISPLAY");
    SingleInstance::Arguments taken;
    auto const running = SingleInstance::start({}, [&](auto arguments, auto, auto answer) {
        taken = arguments;
        answer();
    });
    ASSERT_TRUE(running && *running);
    ChildOptions const options {
        .output = ChildOptions::Stream::Null,
        .errors = ChildOptions::Stream::Null,
        .environment = { { "HOME", home.path() }, { "XDG_STATE_HOME", home.path() }, { "XDG_DATA_HOME", home.path() } },
    };
    auto const press = Child::start(executable_folder() / "../sorvek", { "--toggle-transcription" }, options).value();
    EXPECT_EQ(press.wait()->code(), 0);
    EXPECT_EQ(taken.back(), "--toggle-transcription");
    EXPECT_TRUE(is_empty(home.path()));
}

TEST(Entry, OpensNoWindowOnlyToCancel)
{
    TemporaryFolder const folder;
    auto const& home = folder.path();
    ChildOptions const options {
        .output = ChildOptions::Stream::Null,
        .errors = ChildOptions::Stream::Null,
        .environment = { { "HOME", home }, { "XDG_STATE_HOME", home }, { "XDG_DATA_HOME", home },
            { "XDG_RUNTIME_DIR", home }, { "DISPLAY", "" } },
    };
    for (auto const* const option : { "--cancel", "--read-aloud" }) // Without a display, a start would fail.
        EXPECT_EQ(Child::start(executable_folder() / "../sorvek", { option }, options).value().wait()->code(), 0);
}

}
