#include "src/language_detection/transcript_language.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    TEST(TranscriptLanguage, ReadsItOffTheText)
    {
        struct Case {
            char const* text;
            std::vector<std::string> allowed;
            std::optional<std::string> language;
        };
        for (auto const& [text, allowed, language] : std::initializer_list<Case> {
                 { "Das ist eigentlich ganz gut gelungen", {}, "de" },
                 { "Das ist eigentlich ganz gut gelungen", { "en", " DE-at " }, "de" },
                 { "Das ist eigentlich ganz gut gelungen", { "en", "xx" }, {} },
                 { "Das ist eigentlich ganz gut gelungen", { "xx" }, {} },
                 { "Det er en fin dag i dag, og vi skal ut og gå", { "no" }, "nb" },
                 { "裡面有臺灣的信息", { "zh-Hans" }, "zh" },
                 { "Okay", {}, {} },
                 { "Wir treffen uns morgen um fünf am Bahnhof und fahren dann zusammen in die Stadt. "
                   "The other half of this text is written in English, so nobody can say what language it has.",
                     {}, {} },
             })
            EXPECT_EQ(detect_text_language(text, allowed), language) << text;
    }
}
}
