#include "src/language_detection/language_policy.h"

#include "libs/base/text.h"
#include "src/catalog/catalog.h"
#include "src/models/model_info.h"
#include "src/settings/settings.h"

#include <algorithm>

namespace sorvek {

namespace {

    using Languages = std::span<std::string const>;

    std::optional<std::string> find_model_language(std::string_view code, Languages model_languages)
    {
        auto found = std::ranges::find(model_languages, primary_subtag(code), primary_subtag);
        if (found == model_languages.end())
            found = std::ranges::find(model_languages, canonical_language_code(code), canonical_language_code);
        return found == model_languages.end() ? std::nullopt : std::optional { *found };
    }

    // The best guess when there is nothing to choose by. The model knows some language.
    std::string fallback_language(Languages spoken, Languages model_languages)
    {
        if (spoken.size() == 1)
            if (auto match = find_model_language(spoken[0], model_languages))
                return *match;
        if (auto english = std::ranges::find(model_languages, "en", primary_subtag); english != model_languages.end())
            return *english;
        auto const& first = model_languages[0];
        return first == "zh-Hans" || first == "zh-Hant" ? "zh" : first;
    }

    bool is_one_language(Languages languages)
    {
        return std::ranges::all_of(languages, [&](std::string const& language) {
            return canonical_language_code(language) == canonical_language_code(languages[0]);
        });
    }

    // Which of the user's languages a model that can't tell them apart may meet.
    struct Single {
        std::string language;
    };
    struct Undetectable {
        std::string first;
        std::vector<std::string> unknown_to_detector;
    };
    struct NoMatch { };
    using Choice = std::variant<Single, language_plan::Detect, Undetectable, NoMatch>;

    Choice narrow_down(Languages spoken, Languages model_languages, Languages detector_languages)
    {
        if (is_one_language(model_languages))
            return Single { fallback_language(spoken, model_languages) };
        language_plan::Detect detect;
        auto& matches = detect.languages;
        for (auto const& code : spoken) {
            auto match = find_model_language(code, model_languages);
            if (match
                && std::ranges::find(matches, canonical_language_code(*match), canonical_language_code)
                    == matches.end())
                matches.push_back(std::move(*match));
        }
        if (matches.empty())
            return NoMatch {};
        if (matches.size() == 1)
            return Single { matches[0] };

        auto const lower_case_code
            = [](std::string const& code) { return std::string { canonical_language_code(to_ascii_lower(code)) }; };
        std::vector<std::string> unknown;
        for (auto const& match : matches) {
            auto const label = std::ranges::find(detector_languages, lower_case_code(match), lower_case_code);
            if (label == detector_languages.end())
                unknown.push_back(match);
            else
                detect.labels.push_back(*label);
        }
        if (!unknown.empty())
            return Undetectable { matches[0], std::move(unknown) };
        return detect;
    }

}

std::span<std::string const> language_detector_languages()
{
    auto const& detector = language_detector_source();
    return detector ? std::span { detector->languages } : std::span<std::string const> {};
}

LanguagePlan plan_language(AppSettings const& settings, ModelInfo const& model, Languages detector_languages)
{
    using namespace language_plan;
    auto const& selected = settings.selected_language;
    Languages const languages = model.supported_languages;
    bool const is_auto = selected == "auto";
    if (languages.empty())
        return is_auto ? LanguagePlan { ModelDecides {} } : Fixed { selected, LanguageSource::Selected };
    if (!is_auto)
        if (auto match = find_model_language(selected, languages))
            return Fixed { std::move(*match), LanguageSource::Selected };

    auto const detects = model.supports_language_detection;
    if (detects && (settings.language_detection == LanguageDetectionMode::WhenNeeded || model.supports_streaming))
        return ModelDecides {};
    auto choice = narrow_down(settings.spoken_languages, languages, detector_languages);
    if (auto* single = std::get_if<Single>(&choice))
        return Fixed { std::move(single->language),
            !detects && is_one_language(languages) ? LanguageSource::Model : LanguageSource::Selected };
    if (auto* detect = std::get_if<Detect>(&choice)) {
        detect->model_detects = detects;
        return std::move(*detect);
    }
    if (detects)
        return ModelDecides {};
    if (auto* undetectable = std::get_if<Undetectable>(&choice))
        return Fixed { std::move(undetectable->first), LanguageSource::Fallback };
    return Fixed { fallback_language(settings.spoken_languages, languages), LanguageSource::Fallback };
}

LanguageStatus compute_language_status(
    AppSettings const& settings, ModelInfo const& model, bool is_detector_downloaded, Languages detector_languages)
{
    using namespace language_status;
    auto const plan = plan_language(settings, model, detector_languages);
    if (auto const* detect = std::get_if<language_plan::Detect>(&plan)) {
        if (!is_detector_downloaded && !detect->model_detects)
            return DetectorMissing { detect->languages[0] };
        return Auto {};
    }
    auto const* fixed = std::get_if<language_plan::Fixed>(&plan);
    if (!fixed)
        return Auto {};
    Languages const languages = model.supported_languages;
    if (settings.selected_language != "auto"
        && (languages.empty() || find_model_language(settings.selected_language, languages)))
        return Selected { fixed->language };

    AutoUnavailableReason reason = auto_unavailable::OneLanguage {};
    if (!model.supports_language_detection) {
        auto choice = narrow_down(settings.spoken_languages, languages, detector_languages);
        if (auto* undetectable = std::get_if<Undetectable>(&choice))
            reason = auto_unavailable::Undetectable { std::move(undetectable->unknown_to_detector) };
        else if (std::holds_alternative<NoMatch>(choice))
            reason = auto_unavailable::NoMatch {};
    }
    return AutoUnavailable { fixed->language, std::move(reason) };
}

}
