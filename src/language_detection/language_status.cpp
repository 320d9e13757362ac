#include "src/language_detection/language_status.h"

namespace sorvek {

template<>
Type const& type_of<LanguageSource>()
{
    static constexpr EnumName names[] = {
        { "selected", LanguageSource::Selected,
            "The person picked it, or it is the only language of theirs the model\nsupports." },
        { "model", LanguageSource::Model, "The model decides: its own detection, or its only language." },
        { "detected", LanguageSource::Detected, "Tarvo's detector picked it." },
        { "fallback", LanguageSource::Fallback,
            "Tarvo had to pick without detecting (too little speech, detection\n"
            "failed or unavailable, or Auto can't work for these languages)." },
    };
    static constexpr Type type
        = enumeration<LanguageSource>("LanguageSource", "How a transcription's language was chosen.", names);
    return type;
}

template<>
Type const& type_of<auto_unavailable::Undetectable>()
{
    static constexpr Field fields[] = { field<&auto_unavailable::Undetectable::languages>("languages", "") };
    static constexpr Type type = record<auto_unavailable::Undetectable>("", "", fields);
    return type;
}

template<>
Type const& type_of<AutoUnavailableReason>()
{
    using Reason = AutoUnavailableReason;
    static constexpr Variant variants[] = {
        variant<Reason, auto_unavailable::OneLanguage>(
            "one_language", "Only one of their languages (or only one at all) fits the model."),
        variant_with_fields<Reason, auto_unavailable::Undetectable>(
            "undetectable", "The detector can't identify these spoken languages."),
        variant<Reason, auto_unavailable::NoMatch>("no_match", "None of their languages fit the model."),
    };
    static constexpr Type type = union_type<Reason>("AutoUnavailableReason", "", variants, "kind");
    return type;
}

template<>
Type const& type_of<language_status::Selected>()
{
    static constexpr Field fields[] = { field<&language_status::Selected::language>("language", "") };
    static constexpr Type type = record<language_status::Selected>("", "", fields);
    return type;
}

template<>
Type const& type_of<language_status::DetectorMissing>()
{
    static constexpr Field fields[] = { field<&language_status::DetectorMissing::fallback>("fallback", "") };
    static constexpr Type type = record<language_status::DetectorMissing>("", "", fields);
    return type;
}

template<>
Type const& type_of<language_status::AutoUnavailable>()
{
    static constexpr Field fields[] = {
        field<&language_status::AutoUnavailable::language>("language", ""),
        field<&language_status::AutoUnavailable::reason>("reason", ""),
    };
    static constexpr Type type = record<language_status::AutoUnavailable>("", "", fields);
    return type;
}

template<>
Type const& type_of<LanguageStatus>()
{
    using Status = LanguageStatus;
    static constexpr Variant variants[] = {
        variant_with_fields<Status, language_status::Selected>("selected", "The language they picked."),
        variant<Status, language_status::Auto>(
            "auto", "Decided per transcription: the model's own detection, or Tarvo's."),
        variant_with_fields<Status, language_status::DetectorMissing>("detector_missing",
            "Auto needs Tarvo's detector, which isn't downloaded; `fallback` (the\n"
            "first preferred language) is used until it is."),
        variant_with_fields<Status, language_status::AutoUnavailable>(
            "auto_unavailable", "Auto can't work here; `language` is used instead."),
    };
    static constexpr Type type = union_type<Status>("LanguageStatus",
        "What the language picker shows: the language a transcription will run in,\n"
        "or Auto when it's decided per transcription. Derived from [`plan`], so it\n"
        "can't disagree with what transcription does.",
        variants, "kind");
    return type;
}

}
