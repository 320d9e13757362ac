#include "libs/platform/linux/current_desktop.h"

#include <gtest/gtest.h>

TEST(CurrentDesktop, HasEachOfItsNamesWhole)
{
    struct Case {
        char const* names;
        bool is_gnome;
    };
    for (auto const& c : { Case { "GNOME", true }, { "ubuntu:GNOME", true }, { "GNOME-Classic:GNOME", true },
             { "X-GNOME-like", false }, { "KDE", false }, { "", false } }) {
        setenv("XDG_CURRENT_DESKTOP", c.names, 1);
        EXPECT_EQ(sorvek::desktop_is("GNOME"), c.is_gnome) << c.names;
    }
    unsetenv("XDG_CURRENT_DESKTOP");
    EXPECT_FALSE(sorvek::desktop_is("GNOME"));
}
