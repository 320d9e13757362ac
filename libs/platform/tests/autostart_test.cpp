#include "libs/platform/autostart.h"

#include "libs/base/file.h"

#include <cstdlib>
#include <gtest/gtest.h>

using namespace sorvek;

TEST(Autostart, WritesAnEntryThatDesktopsReadAsThePath)
{
    auto const folder = std::filesystem::path(testing::TempDir()) / "autostart-test";
    std::filesystem::remove_all(folder);
    setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
    auto const entry = folder / "autostart/dev.sorvek.Sorvek.desktop";

    EXPECT_TRUE(set_autostart("/opt/sorvek", false)); // There was none.
    EXPECT_TRUE(set_autostart(R"(/a b/100%/$x\"y)", true));
    EXPECT_NE(read_file(entry)->find(R"(Exec="/a b/100%%/\\$x\\\\\\"y")"
                                     "\n"),
        std::string::npos);
    EXPECT_TRUE(set_autostart("/opt/sorvek", true));
    EXPECT_NE(read_file(entry)->find("Exec=\"/opt/sorvek\"\n"), std::string::npos);
    EXPECT_TRUE(set_autostart("/opt/sorvek", false));
    EXPECT_FALSE(exists(entry));
    std::filesystem::remove_all(folder);
}
