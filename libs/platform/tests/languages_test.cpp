#include "libs/platform/languages.h"

#include <cstdlib>
#include <gtest/gtest.h>

using namespace sorvek;

TEST(PreferredLanguages, FollowTheEnvironment)
{
    struct Case {
        char const *language, *lc_all, *lc_messages, *lang; // null: not set
        std::vector<std::string> expected;
    };
    Case const cases[] = {
        { nullptr, nullptr, nullptr, nullptr, {} },
        { nullptr, nullptr, nullptr, "de_AT.UTF-8", { "de-AT" } },
        { "zh_TW:en", nullptr, nullptr, "en_US.UTF-8", { "zh-TW", "en", "en-US" } },
        { "::de:fr:", "", "it_IT", "en_US", { "de", "fr", "it-IT" } },
        { "de_DE:de_DE", "de_DE.UTF-8@euro", "fr", "en", { "de-DE" } },
        { "C", "POSIX", "fr", "en", {} },
        { nullptr, "C.UTF-8", nullptr, "en", {} },
        { "sr@latin", "sr_RS.UTF-8@latin", nullptr, nullptr, { "sr-Latn", "sr-Latn-RS" } },
    };
    auto const set = [](char const* name, char const* value) { value ? setenv(name, value, 1) : unsetenv(name); };
    for (auto const& c : cases) {
        set("LANGUAGE", c.language);
        set("LC_ALL", c.lc_all);
        set("LC_MESSAGES", c.lc_messages);
        set("LANG", c.lang);
        EXPECT_EQ(preferred_languages(), c.expected);
    }
}
