#include "src/text_clean_up/clean_up.h"
#include "libs/base/text.h"
#include "src/text_clean_up/chinese_script.h"
#include "src/text_clean_up/custom_words.h"
#include "src/text_clean_up/filler_words.h"
#include "src/text_clean_up/number_words.h"

#include <algorithm>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::managers::transcription";

    // "the the the end" becomes "the end". Two in a row are often meant: "had had". Letters and numbers are dictated
    // one by one, so each of them counts. White space comes out as single spaces.
    std::string collapse_repeated_words(std::string_view text, std::string_view language)
    {
        auto const words = split_at_white_space(text);
        std::string collapsed;
        for (std::size_t i = 0; i < words.size();) {
            auto const word = to_lower(words[i]);
            auto end = i + 1;
            while (end < words.size() && to_lower(words[end]) == word)
                ++end;
            auto const letters = code_points(word);
            auto const is_stutter = end - i > 2 && letters.size() > 1 && std::ranges::all_of(letters, is_alphabetic)
                && !is_number_word(word, language);
            for (auto const kept_until = is_stutter ? i + 1 : end; i < kept_until; ++i)
                collapsed.append(collapsed.empty() ? "" : " ").append(words[i]);
            i = end;
        }
        return collapsed;
    }

    std::string clean_up(std::string text, AppSettings const& settings, LanguageEvidence evidence,
        std::span<std::string const> model_languages)
    {
        auto const removes_usual_fillers = settings.filler_word_removal_enabled && !settings.custom_filler_words;
        if (evidence.kind == LanguageEvidence::Kind::Unknown && removes_usual_fillers) {
            if (auto const code = detect_text_language(text, model_languages)) {
                log_debug(log_target, "Text-based language detection resolved '{}'", *code);
                evidence = { LanguageEvidence::Kind::TextDetected, *code };
            }
        }
        auto const chinese = classify_chinese_text(text, evidence);
        text = convert_chinese_script(std::move(text), chinese, settings.chinese_script);
        if (!settings.custom_words.empty())
            text = correct_custom_words(
                text, settings.custom_words, settings.word_correction_threshold, evidence.language());
        if (settings.filler_word_removal_enabled)
            text = remove_filler_words(std::move(text), evidence.language(), settings.custom_filler_words);
        text = collapse_repeated_words(text, evidence.language());
        return std::ranges::any_of(code_points(text), is_alphanumeric) ? text : std::string {};
    }
}

std::string clean_up_transcript(std::string text, AppSettings const& settings, LanguageEvidence const& evidence,
    std::span<std::string const> model_languages)
{
    try {
        return clean_up(text, settings, evidence, model_languages);
    } catch (...) { // The exception's own text may quote the transcript.
        log_error(log_target, "Optional transcription text post-processing panicked: {}", "[REDACTED]");
        return text;
    }
}

}
