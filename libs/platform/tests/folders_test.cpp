#include "libs/platform/folders.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

using namespace sorvek;

TEST(Folders, FollowTheEnvironment)
{
    auto const* const user = getpwuid(getuid());
    auto const home_of_user = user ? std::string { user->pw_dir } : std::string {};
    struct Case {
        char const *variable, *home; // null: not set
        std::string data, logs, config;
    };
    auto const below = [](std::string const& home) {
        return Case { nullptr, nullptr, home + "/.local/share/dev.sorvek.Sorvek",
            home + "/.local/state/dev.sorvek.Sorvek/logs", home + "/.config/dev.sorvek.Sorvek" };
    };
    auto relative = below("/home/ann");
    relative.variable = "relative";
    relative.home = "/home/ann";
    Case const cases[] = {
        { "/x", "/home/ann", "/x/dev.sorvek.Sorvek", "/x/dev.sorvek.Sorvek/logs", "/x/dev.sorvek.Sorvek" },
        relative,
        below(home_of_user),
    };
    auto const set = [](char const* name, char const* value) { value ? setenv(name, value, 1) : unsetenv(name); };
    for (auto const& c : cases) {
        for (auto const* name : { "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CONFIG_HOME" })
            set(name, c.variable);
        set("HOME", c.home);
        EXPECT_EQ(data_folder(), c.data);
        EXPECT_EQ(log_folder(), c.logs);
        EXPECT_EQ(config_folder(), c.config);

        // A portable folder takes the data along, not what belongs to this machine.
        set_portable_folder("/stick/Data");
        EXPECT_EQ(data_folder(), "/stick/Data");
        EXPECT_EQ(log_folder(), "/stick/Data/logs");
        EXPECT_EQ(config_folder(), c.config);
        set_portable_folder({});
    }
}
