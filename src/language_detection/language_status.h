#pragma once
#include "libs/base/record.h"

namespace sorvek {

// How a transcription's language was chosen.
enum class LanguageSource {
    Selected, // by the user, or it is the only one of theirs that the model knows
    Model,    // The model decides: it detects the language, or knows only one.
    Detected, // by the program's own detector
    Fallback, // without detecting: too little speech, a failure, or Auto can't work
};
template<>
Type const& type_of<LanguageSource>();

// What the language picker shows: the language that a transcription will run in.
namespace auto_unavailable {
    struct OneLanguage { }; // Only one of theirs, or only one at all, fits the model.
    struct Undetectable {
        std::vector<std::string> languages;
        bool operator==(Undetectable const&) const = default;
    };
    struct NoMatch { }; // None of theirs fits the model.
}
using AutoUnavailableReason
    = std::variant<auto_unavailable::OneLanguage, auto_unavailable::Undetectable, auto_unavailable::NoMatch>;
template<>
Type const& type_of<AutoUnavailableReason>();

namespace language_status {
    struct Selected {
        std::string language;
    };
    struct Auto { };
    struct DetectorMissing {
        std::string fallback; // used until the detector is downloaded
    };
    struct AutoUnavailable {
        std::string language; // used instead
        AutoUnavailableReason reason;
    };
}
using LanguageStatus = std::variant<language_status::Selected, language_status::Auto, language_status::DetectorMissing,
    language_status::AutoUnavailable>;
template<>
Type const& type_of<LanguageStatus>();

}
