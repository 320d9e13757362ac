#pragma once
#include "src/language_detection/transcript_language.h"
#include "src/settings/settings.h"

namespace sorvek {

// Turns what the engine heard into what the user wants to read: Chinese script, custom words, hesitations, stutters and
// white space.
//
//     auto const evidence = resolve_transcript_language(run, settings.selected_language, run.reported_language);
//     auto const text = clean_up_transcript(run.text, settings, evidence, run.model_languages);
//
// `model_languages` is what the text can be written in, should its language be unknown; an empty list allows all.
// Never fails; a text without a letter or digit comes out empty.
std::string clean_up_transcript(
    std::string text, AppSettings const&, LanguageEvidence const&, std::span<std::string const> model_languages);

}
