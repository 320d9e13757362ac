#include "src/start/environment.h"

#include "libs/base/file.h"
#include "libs/base/log_targets.h"
#include "libs/base/tests/temporary_folder.h"
#include "libs/platform/folders.h"
#include "libs/shell/shell.h"
#include "src/start/logging.h"

#include <cstdlib>

#include <gmock/gmock.h>

namespace sorvek {

using testing::EndsWith;
using testing::HasSubstr;

namespace {
    void set_variable(char const* name, char const* value) { value ? setenv(name, value, 1) : unsetenv(name); }
}

TEST(Start, VulkanLayers)
{
    struct Case {
        char const* layers;
        char const* keep;
        char const* layers_after;
    };
    Case const cases[] = {
        { nullptr, nullptr, "~implicit~" },
        { "", nullptr, "" },
        { "all", "1", "all" },
        { nullptr, "", "~implicit~" },
        { nullptr, "0", "~implicit~" },
        { nullptr, "No", "~implicit~" },
        { nullptr, " OFF\u2003", "~implicit~" },
        { nullptr, "false", "~implicit~" },
        { nullptr, "\xff", "~implicit~" },
        { nullptr, "00", nullptr },
        { nullptr, "nope", nullptr },
    };
    for (auto const& c : cases) {
        set_variable("VK_LOADER_LAYERS_DISABLE", c.layers);
        set_variable("TARVO_KEEP_VULKAN_IMPLICIT_LAYERS", c.keep);
        prepare_environment();
        EXPECT_STREQ(std::getenv("VK_LOADER_LAYERS_DISABLE"), c.layers_after) << (c.keep ? c.keep : "unset");
    }
}

TEST(Start, KeepsTheDisplaysKeyInMemory)
{
    TemporaryFolder const home, memory;
    setenv("HOME", home.path().c_str(), 1);
    setenv("XDG_RUNTIME_DIR", memory.path().c_str(), 1);
    unsetenv("XAUTHORITY");
    write_file(home / ".Xauthority", "key").value();
    EXPECT_EQ(prepare_desktop_environment().at("XAUTHORITY"), std::nullopt) << "for other programs";
    std::string const copy = std::getenv("XAUTHORITY");
    EXPECT_TRUE(copy.starts_with(memory.path().string()));
    EXPECT_EQ(read_file(copy), "key");
    unsetenv("XAUTHORITY");
}

TEST(Start, DataFolderAndLog)
{
    TemporaryFolder const temporary;
    auto const folder = temporary / "data";
    setenv("HF_HOME", "/models", 1);
    setenv("TARVO_LOG", "a=b=c", 1);

    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    auto console = decide_start_values(folder);
    EXPECT_EQ(original_hf_home(), "/models");
    EXPECT_EQ(std::getenv("HF_HOME"), (folder / "huggingface").string());
    EXPECT_EQ(data_folder(), folder);
    {
        Shell shell;
        DEBUG_MODE = true;
        std::string event;
        auto const listening = shell.listen("log://log", [&](std::string const& json) { event = json; });
        ASSERT_TRUE(start_logging(shell, std::move(console), true));
        EXPECT_EQ(shell.run([&] { shell.request_exit(3); }), 3);
        EXPECT_THAT(event, HasSubstr("[tarvo_app_lib][WARN] Ignoring invalid TARVO_LOG value 'a=b=c'"));
        EXPECT_THAT(event, EndsWith(R"(","level":4})"));
        DEBUG_MODE = false;
        set_log_sinks({});
    }
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Ignoring invalid TARVO_LOG value"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_TRUE(exists(folder / "logs" / "tarvo.log"));
    set_portable_folder({});
    unsetenv("TARVO_LOG");
}

}
