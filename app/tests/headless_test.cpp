#include "libs/base/child.h"
#include "libs/base/record.h"
#include "libs/base/tests/temporary_folder.h"
#include "libs/platform/folders.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace sorvek;

namespace {

struct Ended {
    std::uint32_t code;
    std::string output;
};

// Runs the program as a user would who has just installed it.
Ended run(std::filesystem::path const& home, std::vector<std::string> arguments)
{
    ChildOptions const options {
        .output = ChildOptions::Stream::Pipe,
        .errors = ChildOptions::Stream::Null,
        .environment = { { "HOME", home }, { "XDG_STATE_HOME", home / "state" }, { "XDG_DATA_HOME", home / "data" },
            { "HF_HOME", home / "hf" } },
    };
    auto child = Child::start(executable_folder() / "../sorvek", std::move(arguments), options).value();
    auto output = read_file("/dev/fd/" + std::to_string(child.take_output().get())).value();
    return { child.wait()->code(), std::move(output) };
}

}

TEST(Headless, ListsModels)
{
    TemporaryFolder const home;
    auto const text = run(home.path(), { "--list-models" });
    EXPECT_EQ(text.code, 0u);
    EXPECT_THAT(text.output, testing::StartsWith("Available models (✓ = installed):\n     sorvek/"));
    EXPECT_THAT(text.output, testing::ContainsRegex("\n  ✓  english-small +English \\(small\\)\n"));

    auto const json = run(home.path(), { "--list-models", "--json" });
    auto const models = parse_json<Json>(json.output);
    ASSERT_TRUE(models) << models.error().message;
    ASSERT_EQ(models->array()->size(), 84u);
    EXPECT_EQ((*models)[0]["accuracy_score"].number(), 0.77);
}
