#include "src/languages/language_codes.h"

#include <gtest/gtest.h>

using namespace sorvek;

TEST(LanguageCodes, Reduction)
{
    struct Case {
        char const *code, *canonical, *normalized;
    };
    Case const cases[] = {
        { "", "", "" },
        { "pt_BR", "pt", "pt" },
        { "PT-br", "PT", "pt" },
        { "NO", "NO", "nb" },
        { "iw-IL", "he", "he" },
        { "jw", "jv", "jv" },
        { "tl-PH", "fil", "fil" },
        { "nob", "nob", "nob" },
        { "Yue", "Yue", "yue" },
        { "zh-Hans", "zh", "zh" },
    };
    for (auto const& c : cases) {
        EXPECT_EQ(canonical_language_code(c.code), c.canonical) << c.code;
        EXPECT_EQ(normalize_language_code(c.code), c.normalized) << c.code;
    }
}

TEST(LanguageCodes, DisplayNames)
{
    struct Case {
        char const *code, *name;
    };
    Case const cases[] = {
        { "", "" },
        { "en-US", "English" },
        { "EL", "Greek" },
        { "ell", "Modern Greek" },
        { "iw", "Hebrew" },
        { "no", "Norwegian" },
        { "nob", "Norwegian Bokmål" },
        { "fil", "Filipino" },
        { "zlm", "Malay" },
        { "ZH", "Chinese" },
        { "yue", "Cantonese" },
        { "sr-Latn", "Serbian" },
        { "zza", "Zaza" },
        { "xx", "xx" },
        { "é", "é" },
        { "english", "english" },
    };
    for (auto const& c : cases)
        EXPECT_EQ(language_display_name(c.code), c.name) << c.code;
}

TEST(LanguageCodes, Table)
{
    EXPECT_EQ(find_language("de")->three_letters, "deu");
    EXPECT_EQ(find_language("deu")->two_letters, "de");
    EXPECT_EQ(find_language("cmn")->name, "Mandarin Chinese");
    EXPECT_EQ(find_language("cmn")->two_letters, "");
    for (auto const* unknown : { "", "d", "DE", "d1", "qqq", "deut" })
        EXPECT_FALSE(find_language(unknown)) << unknown;
}

TEST(LanguageCodes, ChineseScriptOfALocale)
{
    struct Case {
        char const* locale;
        std::optional<ChineseScript> script;
    };
    Case const cases[] = {
        { "zh", ChineseScript::Simplified },
        { "zh-CN", ChineseScript::Simplified },
        { "zh-Hans-HK", ChineseScript::Simplified },
        { "ZH-HANT-TW", ChineseScript::TraditionalTw },
        { "zh-TW", ChineseScript::TraditionalTw },
        { "zh-Hant", ChineseScript::TraditionalTw },
        { "zh-Hant-HK", ChineseScript::TraditionalHk },
        { "Zh_hk", ChineseScript::TraditionalHk },
        { "zh_MO", ChineseScript::TraditionalHk },
        { "yue", ChineseScript::TraditionalHk },
        { "yue-Hans", ChineseScript::Simplified },
        { "yue-Hant-TW", ChineseScript::TraditionalTw },
        { "en-US", std::nullopt },
        { "", std::nullopt },
    };
    for (auto const& c : cases)
        EXPECT_EQ(chinese_script_for_locale(c.locale), c.script) << c.locale;
}
