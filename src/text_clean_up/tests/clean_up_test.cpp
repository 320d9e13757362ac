/*
 * Feeds short transcripts to the clean-up and compares the whole output with what is expected. The
 * first test calls correct_custom_words directly; the others go through clean(), so the handling
 * of white space and the other steps of clean_up_transcript show in their results too. Where cases
 * form a table, one loop runs them, and EXPECT_EQ goes on after a mismatch, so a failing row
 * doesn't hide the next.
 */
#include "src/text_clean_up/clean_up.h"
#include "src/text_clean_up/custom_words.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using Kind = LanguageEvidence::Kind;

    // At 0.18 one wrong letter passes in a word of six (0.17) but not in one of five (0.2).
    // "alise" is thus too far from "Alice" by its letters and gets through by sound: soundex makes
    // a420 of both, and for a word with a leading vowel and two more consonant sounds sound_alike
    // allows just one different letter.
    TEST(CleanUp, WritesCustomWordsAsTheUserDoes)
    {
        struct Case {
            std::vector<std::string> words;
            char const *text, *corrected;
        };
        // Rows that come out unchanged guard against too much correction. To soundex "action" and
        // "Austin" are both a235, and the letters of "sore back" and "Sorvek" both s612, so sound
        // alone would swap them. "windows 10" differs from "Windows 11" in one character of nine,
        // which is within the threshold, yet another digit makes it another thing. A comma or
        // bracket between "new" and "york" keeps them from standing for one name.
        for (auto const& [words, text, corrected] : std::initializer_list<Case> {
                 { { "Alice" }, "alise said  hi", "Alice said hi" }, // They sound alike.
                 { { "Alice" }, "(alise), ALISE Alise", "(Alice), Alice Alice" },
                 { { "Alice" }, "ALISE, HI", "ALICE, HI" },
                 { { "PostgreSQL" }, "in POS TGR ESQL", "in PostgreSQL" },
                 { { "New York" }, "in new york today", "in New York today" },
                 { { "New York" }, "new york —", "New York—" },
                 { { "ChatGPT" }, "Chat GPT.", "ChatGPT." },
                 { { "R&D" }, "r and d, R & D, rd", "R&D, R & D, R&D" },
                 { { "kubernetes" }, "Cubernetis Kubernetis", "Kubernetes Kubernetes" },
                 { { "iPhone" }, "my I phone, Iphone", "my iPhone, iPhone" },
                 { { "Alice", "iPhone" }, "alice's, (alice’s) iphones", "Alice's, (Alice’s) iPhones" },
                 { { "New York", "Alice" }, "new, york. That was all. Is he", "new, york. That was all. Is he" },
                 { { "New York" }, "new (york)", "new (york)" },
                 { { "Alice", "Alicia" }, "alicia alice", "Alicia Alice" }, // the closer one
                 { { "San Francisco", "Kubernetes" }, "I live in San Francisco, we moved to Kubernetis",
                     "I live in San Francisco, we moved to Kubernetes" },
                 { { "Theo", "Tim", "OAuth", "Austin" }, "out of the action, in time for them to talk",
                     "out of the action, in time for them to talk" },
                 { { "GitHub" }, "get up, get hub", "get up, GitHub" },
                 { { "Sorvek", "Tesla" }, "my sore back hurts, the CLI", "my sore back hurts, the CLI" },
                 { { "Andrew", "Michelle", "Katherine", "Clarke" }, "Andrea, Michael, Catherine Clark",
                     "Andrea, Michael, Katherine Clarke" }, // A name that everyone knows was heard well.
                 { { "Windows 11", "747" }, "windows 10, Windows 11, 737", "windows 10, Windows 11, 737" },
                 { { "Apple", "Alex" }, "an apple also, apples", "an Apple also, Apples" }, // common, but the same
                 { { "Müller", "-", "" }, "muller müller\t-", "muller müller -" },
             })
            EXPECT_EQ(correct_custom_words(text, words, 0.18, "en"), corrected);
        // With no share of letters allowed to differ even the capital isn't corrected, while the
        // space at the end still goes.
        EXPECT_EQ(correct_custom_words("alice ", std::vector<std::string> { "Alice" }, 0, "en"), "alice");
        // At the limit: one letter of six, and of five.
        EXPECT_EQ(correct_custom_words("garbon gargo", std::vector<std::string> { "carbon", "cargo" }, 0.18, "en"),
            "carbon gargo");
        // English sounds tell nothing about other languages.
        std::vector<std::string> const names { "Dubois", "Nguyen" };
        // "depois" and "Dubois" both sound like d120 and would pass in English. In Portuguese the
        // letters decide: two of six are too many, but "dubos" lacks only one of six.
        EXPECT_EQ(correct_custom_words("depois dubos", names, 0.18, "pt"), "depois Dubois");
        EXPECT_EQ(correct_custom_words("Nguyen’e, nguyeni", names, 0.18, "tr"), "Nguyen’e, Nguyen");
        // EditDistance keeps one bit for each letter in a 64-bit number, so a word of 65 letters
        // doesn't fit. By the share of letters it would match, as only one of 65 differs.
        std::string const longest(64, 'a');
        EXPECT_EQ(correct_custom_words(longest, std::vector { longest + 'B' }, 0.18, "en"), longest)
            << "too long a phrase";
    }

    // The defaults stand for a text about which nothing is known, neither its language nor those
    // of the model.
    std::string clean(std::string_view text, AppSettings const& settings, LanguageEvidence const& evidence = {},
        std::vector<std::string> const& model_languages = {})
    {
        return clean_up_transcript(std::string { text }, settings, evidence, model_languages);
    }

    // remove_filler_words goes through the whole text once for each listed word, so "Uh, um, so"
    // takes two passes: "Uh" hands its capital to "um", and the later pass for "um" hands it on to
    // "so". The rows with "de-AT" pass only if the region is dropped before the German list is
    // chosen; they keep "um", which is a hesitation in the English list alone. The capital of "ß"
    // is two letters, hence "SSo".
    TEST(CleanUp, RemovesHesitations)
    {
        struct Case {
            char const *language, *text, *cleaned;
        };
        // Capitals tell an abbreviation from a hesitation only where the text has small letters
        // too: "HM Treasury" stays, but "UM" goes from "WELL, UM, NO".
        for (auto const& [language, text, cleaned] : std::initializer_list<Case> {
                 { "en", "Um, so we start.", "So we start." },
                 { "en", "Uh, um, so", "So" },
                 { "en", "I was, uh, there", "I was, there" },
                 { "en", "and Uhm then", "and then" },
                 { "en", "It works! Hmm. \"yes\"", "It works! \"Yes\"" },
                 { "en", "Um... let's go", "Let's go" },
                 { "en", "uh-huh, hm’s and mm-hmm but uh", "uh-huh, hm’s and mm-hmm but" },
                 { "en", "I went home, uh. Then, um I slept, uh", "I went home. Then I slept" },
                 { "en", "Is it, uh, um? So, uh... Well. Uhm!", "Is it? So... Well." },
                 { "en", "john@uh.edu and ann@uh", "john@uh.edu and ann@uh" },
                 { "en", "Ah, HM Treasury has 50 Ah. HM!", "HM Treasury has 50 Ah." },
                 { "en", "HM Treasury, the HMM, HMM, that's it. HMM, yes.",
                     "HM Treasury, the HMM, HMM, that's it. Yes." },
                 { "en", "WELL, UM, NO", "WELL, NO" },
                 { "en", "We want to, um, call the, uh, office.", "We want to call the office." },
                 { "en", "to,um,call", "to call" },
                 { "en", "I think so, um. Um. Then we go.", "I think so. Then we go." },
                 { "en", "He was like, \"Um, no.\" She said \"um\" a lot.",
                     "He was like, \"No.\" She said \"um\" a lot." },
                 { "en", "Um, iPhones sell. Uh, 50 of them.", "iPhones sell. 50 of them." },
                 { "en", "Um – no. It was—uh—late – um – and uh- dark", "No. It was—late – and dark" },
                 { "en", "umbrella hmmm äh", "umbrella hmmm äh" },
                 { "de-AT", "Ähm, ßo um fünf", "SSo um fünf" },
                 { "de-AT", "Das ist, äh, gut", "Das ist, gut" },
                 { "fr", "euh oui хм", "oui" },
                 { "fr", "Euh ? C'est pour, euh, demain.", "C'est pour demain." },
                 { "es", "um euh", "um euh" },
             })
            EXPECT_EQ(clean(text, {}, { Kind::ModelDetected, language }), cleaned);
    }

    TEST(CleanUp, RemovesTheUsersOwnFillerWordsAlone)
    {
        AppSettings settings;
        // The first two have no letter or digit and are passed over. "You Know" matches because
        // case is folded; "you knowing" doesn't, because the phrase must end where a word does.
        settings.custom_filler_words = { "", "?", "you know", "c++" };
        LanguageEvidence const english { Kind::UserSelected, "en" };
        EXPECT_EQ(
            clean("Um, You Know, it works. Yes, you knowing", settings, english), "Um, it works. Yes, you knowing");
        // An empty list isn't the same as none: it removes nothing, whereas reset() below brings
        // the usual words back.
        settings.custom_filler_words->clear();
        EXPECT_EQ(clean("Uh, it works", settings, english), "Uh, it works");
        // Now the switch alone keeps "Uh". The double space shows that white space is tidied all
        // the same.
        settings.filler_word_removal_enabled = false;
        settings.custom_filler_words.reset();
        EXPECT_EQ(clean("Uh,  it works", settings, english), "Uh, it works");
    }

    TEST(CleanUp, ReadsTheLanguageOffTheTextWhereNothingElseSaysIt)
    {
        // "um" is an ordinary German word here, so taking the text for English would remove it and
        // fail the comparison.
        auto const* german = "Ähm, wir treffen uns um fünf am Bahnhof und gehen dann nach Hause";
        auto const* cleaned = "Wir treffen uns um fünf am Bahnhof und gehen dann nach Hause";
        EXPECT_EQ(clean(german, {}), cleaned);
        EXPECT_EQ(clean(german, {}, {}, { "en", "de-DE" }), cleaned);
        // German isn't among the model's languages, so the text isn't treated as German and keeps
        // "Ähm"; it isn't treated as English either, or "um" would go.
        EXPECT_EQ(clean(german, {}, {}, { "en", "fr" }), german);
        EXPECT_EQ(clean("We went home, um, early in the morning", {}), "We went home, early in the morning");
        EXPECT_EQ(clean("I was, um, here", {}, { Kind::TranslatedToEnglish, "en" }), "I was, here");
    }

    TEST(CleanUp, CollapsesStuttersAndWhiteSpace)
    {
        // Three equal words in a row become one, whatever their case; two stay, and so do words
        // with commas between them. Numbers and single letters stay however often they come. For
        // an unknown language is_number_word tries French and German among others, which covers
        // "cinq" and "fünf"; "zwo" and "oh" it knows without a language.
        for (auto const& [text, cleaned] : std::initializer_list<std::pair<char const*, char const*>> {
                 { "\tthe The the\nend ", "the end" },
                 { "he had had it", "he had had it" },
                 { "Go, go, go", "Go, go, go" },
                 { "1 1 1", "1 1 1" },
                 { "five five five one, A A A, oh oh oh", "five five five one, A A A, oh oh oh" },
                 { "cinq cinq cinq fünf fünf fünf zwo zwo zwo", "cinq cinq cinq fünf fünf fünf zwo zwo zwo" },
                 { "да Да ДА да", "да" },
                 { " ... — ", "" },
                 { "", "" },
             })
            EXPECT_EQ(clean(text, {}), cleaned);
        // A model that is stuck. Looked at word by word from each of them it would take minutes.
        std::string loop;
        for (int i = 0; i < 200'000; ++i)
            loop += "ha, ";
        // Of 800,000 bytes only the last space goes, since the commas keep the words from counting
        // as a stutter.
        EXPECT_EQ(clean(loop, {}).size(), loop.size() - 1);
    }

    // Towards Taiwan and Hong Kong the characters change, each in the local form (臺 or 台), while
    // the word 信息 stays; towards the mainland words are replaced as well. Japanese stays as it is,
    // whether its code is given or only kana show it, and so does Cantonese, with its code in
    // capitals and with a region.
    TEST(CleanUp, WritesChineseInTheUsersScript)
    {
        struct Case {
            ChineseScript script;
            char const *language, *text, *converted;
        };
        // The text cut off ends in two bytes of a three-byte character, which come out as a single
        // replacement character.
        for (auto const& [script, language, text, converted] : std::initializer_list<Case> {
                 { ChineseScript::TraditionalTw, "", "里面有台湾的信息", "裡面有臺灣的信息" },
                 { ChineseScript::TraditionalTw, "zh", "台湾\xE5\x8F", "臺灣�" }, // cut off inside a character
                 { ChineseScript::TraditionalHk, "zh", "里面有台湾的信息", "裏面有台灣的信息" },
                 { ChineseScript::AsTranscribed, "zh", "里面有台湾的信息", "里面有台湾的信息" },
                 { ChineseScript::Simplified, "zh", "滑鼠・程式", "鼠标・程序" }, // in the mainland's own words
                 { ChineseScript::Simplified, "YUE-HK", "滑鼠・程式", "滑鼠・程式" },
                 { ChineseScript::Simplified, "zh", "程序在文件夹里", "程序在文件夹里" },
                 { ChineseScript::Simplified, "zh", "程序", "程序" },
                 { ChineseScript::Simplified, "zh", "程序在文件夹里，臺灣", "程序在文件夹里，台湾" },
                 { ChineseScript::TraditionalTw, "zh", "范先生", "范先生" },
                 { ChineseScript::TraditionalTw, "ja", "学校", "学校" },
                 { ChineseScript::TraditionalTw, "", "学校へ行く", "学校へ行く" },
             }) {
            AppSettings settings;
            settings.chinese_script = script;
            EXPECT_EQ(clean(text, settings, { Kind::ModelDetected, language }), converted);
        }
    }
}
}
