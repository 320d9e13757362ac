#pragma once
#include "libs/engine_binding/engine.h"
#include "src/language_detection/language_policy.h"
#include "src/language_detection/transcript_language.h"

#include <atomic>

namespace sorvek {

// The program's own ear for languages, for speech models that have none. Its model stays loaded from one recording to
// the next. Any thread may call any member.
class LanguageDetector {
public:
    // Hears which of the plan's languages is spoken, from the first seconds of speech. Without a model file, or when it
    // can't tell, the user's favourite has to do; the log says so. Blocks: for a second or two when the model loads.
    TranscriptLanguage detect(std::optional<std::filesystem::path> const& model, language_plan::Detect const&,
        AppSettings const&, std::span<float const> recording);
    // Frees the model, or has it freed as soon as nobody listens any more. Never blocks.
    void unload();

private:
    struct Loaded {
        std::filesystem::path path;
        OstrelLangidSession session;
    };
    Result<LangidResult> identify(
        std::filesystem::path const& model, std::span<float const> speech, std::vector<std::string> const& labels);
    Result<> load(std::filesystem::path const& model);

    std::mutex m_mutex; // held while somebody listens
    std::optional<Loaded> m_loaded;
    std::atomic<bool> m_unload_requested = false;
};

}
