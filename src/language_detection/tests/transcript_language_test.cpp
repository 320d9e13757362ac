#include "src/language_detection/transcript_language.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    TEST(TranscriptLanguage, EvidenceFromARun)
    {
        struct Case {
            char const* evidence;
            std::optional<std::string> asked_for;
            char const* selected = "auto";
            std::optional<std::string> reported {};
            std::vector<std::string> model_languages { "en", "de" };
            LanguageSource source = LanguageSource::Selected;
            RunTask task = RunTask::Transcribe;
        };
        for (auto const& c : std::initializer_list<Case> {
                 { R"(UserSelected("de-DE"))", "de-DE", "de" },
                 { R"(UserSelected("nb"))", "nb", "no" },
                 { R"(ModelConstrained("de"))", "de", "auto" },
                 { R"(ModelConstrained("de"))", "de", "en", "fr" },
                 { R"(Detected("de"))", "de", "de", "fr", {}, LanguageSource::Detected },
                 { R"(ModelConstrained("de"))", "", "de", "fr", { "de" } },
                 { R"(ModelDetected("fr"))", "auto", "de", "fr" },
                 { "Unknown", {}, "de", "auto" },
                 { "Unknown", {}, "de", "", {} },
                 { "TranslatedToEnglish", "de", "de", "de", { "de" }, LanguageSource::Detected, RunTask::Translate },
             }) {
            RunRecord run;
            run.options.task = c.task;
            run.options.language = c.asked_for;
            run.model_languages = c.model_languages;
            run.language_source = c.source;
            EXPECT_EQ(resolve_transcript_language(run, c.selected, c.reported).log_text(), c.evidence);
        }
    }

    TEST(TranscriptLanguage, WhatIsNotedWithTheText)
    {
        using Language = std::optional<std::string>;
        struct Case {
            Language recorded, fallback, noted;
        };
        for (auto const& c : std::initializer_list<Case> {
                 { "de", "fr", "de" },
                 { "", "fr", "" },
                 { {}, "fr", "fr" },
                 { {}, "auto", {} },
                 { {}, "", {} },
             }) {
            RunRecord run;
            run.recorded_language = c.recorded;
            run.language_source = LanguageSource::Fallback;
            EXPECT_EQ(transcript_language_and_source(run, c.fallback),
                (TranscriptLanguage { c.noted, LanguageSource::Fallback }));
        }
    }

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
