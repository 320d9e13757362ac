#include "libs/base/foreign_text.h"

#include <gtest/gtest.h>

using sorvek::foreign_text;

TEST(ForeignText, NeverRepeatsWhatWasSent)
{
    static constexpr std::string_view sent[] = { "Wir treffen uns um zehn Uhr\nvor dem größten Café.", "sk-1234", "" };
    struct Case {
        char const* name;
        std::string text;
        std::string shown;
    };
    std::string const hidden = "[REDACTED]";
    Case const cases[] = {
        { "nothing of it", " model \"x\" not\nfound ", "model \"x\" not found" },
        { "a part of it", "can't parse: 'treffen uns um zehn'", hidden },
        { "a part that is too short to tell anything", "um zehn", "um zehn" },
        { "escaped", R"({"got":"zehn Uhr\nvor dem"})", hidden },
        { "escaped twice", R"({"got":"{\"text\":\"gr\\u00f6\\u00dften Caf\\u00e9\"}"})", hidden },
        { "in capitals", "ZEHN UHR VOR DEM?", hidden },
        { "a short key, whole", "Incorrect API key provided: sk-1234.", hidden },
        { "long", std::string(400, 'x'), std::string(300, 'x') + "…" },
    };
    for (auto const& c : cases)
        EXPECT_EQ(foreign_text(c.text, sent), c.shown) << c.name;
}
