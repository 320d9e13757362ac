#include "libs/base/text.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using namespace std::chrono_literals;

    TEST(Text, RepairsUtf8AsBrowsersDo)
    {
        struct Case {
            std::string_view bytes, text;
        };
        for (auto const& c : {
                 Case { "a\xC3\xA9\xF0\x9F\x8E\x89", "aé🎉" },
                 Case { "\xC3", "�" },
                 Case { "\xE2\x82(", "�(" },          // A cut-off sequence is one error,
                 Case { "\xC0\xAF", "��" },           // each byte of an overlong one its own,
                 Case { "\xED\xA0\x80", "���" },      // and so are those of a surrogate.
                 Case { "\xF4\x90\x80\x80", "����" }, // beyond U+10FFFF
                 Case { "\xEF\xBF\xBD", "�" },
             }) {
            EXPECT_EQ(to_valid_utf8(c.bytes), c.text);
            EXPECT_EQ(is_valid_utf8(c.bytes), c.bytes == c.text);
        }
    }

    TEST(Text, IsCutBetweenCharacters)
    {
        struct Case {
            std::string text;
            std::size_t longest;
            std::vector<std::string_view> pieces;
        };
        for (auto const& c : {
                 Case { "abcde", 2, { "ab", "cd", "e" } }, Case { "aée\u0301e", 4, { "aé", "e\u0301e" } },
                 Case { "นี้น", 9, { "นี้", "น" } },
                 Case { "a👩‍👧b", 4, { "a", "👩‍👧", "b" } }, // It is longer than that.
             }) {
            std::vector<std::string_view> pieces;
            for (std::string_view rest = c.text; !rest.empty();)
                pieces.push_back(take_characters(rest, c.longest));
            EXPECT_EQ(pieces, c.pieces) << c.text;
        }
    }

    TEST(Text, TrimsUnicodeWhiteSpace)
    {
        EXPECT_EQ(trim("\u3000\t a \u00A0b\u2028\r\n"), "a \u00A0b");
        EXPECT_EQ(trim(" \u2003 "), "");
        EXPECT_EQ(trim("\u200Ba\uFEFF"), "\u200Ba\uFEFF") << "neither has the property";
    }

    TEST(Text, KnowsLettersOfAllScripts)
    {
        EXPECT_EQ(to_upper("straße ǆ i"), "STRASSE Ǆ I");
        EXPECT_EQ(to_lower("ÄÖÜ ХМ İ ΟΔΟΣ"), "äöü хм i̇ οδος");
        for (char32_t const c : { U'a', U'ß', U'界', U'ㅎ' })
            EXPECT_TRUE(is_alphabetic(c));
        for (char32_t const c : { U'7', U'٣', U'½', U'Ⅳ' })
            EXPECT_TRUE(is_alphanumeric(c));
        for (char32_t const c : { U'-', U'’', U'。', U'€', U'🎉' })
            EXPECT_FALSE(is_alphanumeric(c));
        EXPECT_TRUE(is_upper_case(U'Ä') && !is_upper_case(U'ä') && !is_upper_case(U'界'));
    }

    TEST(Text, ShowsDurationsAsLogsDo)
    {
        EXPECT_EQ(duration_text(60s), "60s");
        EXPECT_EQ(duration_text(73500ms), "73.5s");
        EXPECT_EQ(duration_text(340ms), "340ms");
        EXPECT_EQ(duration_text(1000020us), "1.00002s");
        EXPECT_EQ(duration_text(12500ns), "12.5µs");
        EXPECT_EQ(duration_text(0s), "0ns");
    }

    TEST(Text, QuotesForLogs)
    {
        EXPECT_EQ(quoted(std::string_view { "a\"b\\\n\x1b é" }), R"("a\"b\\\n\u{1b} é")");
        EXPECT_EQ(quoted(std::optional<std::string> { "x" }), R"(Some("x"))");
        EXPECT_EQ(quoted(std::optional<std::string> {}), "None");
        EXPECT_EQ(quoted(std::vector<std::string> { "a", "b" }), R"(["a", "b"])");
    }
}
}
