#include "app/desktop/system_languages_script.h"

#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace sorvek;

TEST(SystemLanguagesScript, ProposesLanguages)
{
    struct Case {
        std::vector<std::string> system;
        char const* payload;
    };
    Case const cases[] = {
        { {}, R"({"languages":["en"],"chinese_script":null})" },
        { { "xx-YY", "gv" }, R"({"languages":["en"],"chinese_script":null})" },
        { { "en-US", "en-GB" }, R"({"languages":["en"],"chinese_script":null})" },
        { { "de-DE", "de-AT", "fr-FR", "it-IT", "zh-TW" },
            R"({"languages":["de","fr","it","en"],"chinese_script":"traditional_tw"})" },
        { { "zh-Hant-HK", "zh-CN" }, R"({"languages":["zh","en"],"chinese_script":"traditional_hk"})" },
    };
    for (auto const& c : cases)
        EXPECT_EQ(system_languages_script(c.system), fmt::format("window.__TARVO_SYSTEM_LANGUAGES__ = {};", c.payload));
}
