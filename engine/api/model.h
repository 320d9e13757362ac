#pragma once
#include "engine/devices.h"
#include "engine/language_id.h"
#include "engine/speech/speech_model.h"
#include "engine/voice_activity.h"
#include <memory>
#include <variant>

namespace ostrel {

using AnyModel = std::variant<std::unique_ptr<SpeechModel>, VoiceActivity, LanguageId>;

// Texts together with the array of pointers that C callers get.
class TextList {
public:
    TextList() = default;
    explicit TextList(std::vector<std::string> texts);
    TextList(TextList const&) = delete; // The pointers are to this one's texts.
    TextList& operator=(TextList const&) = delete;

    bool contains(std::string_view) const;
    std::vector<std::string> const& texts() const { return m_texts; }
    char const* const* data() const { return m_pointers.data(); }
    std::int32_t size() const { return static_cast<std::int32_t>(m_texts.size()); }

private:
    std::vector<std::string> m_texts;
    std::vector<char const*> m_pointers;
};

}

// What a model can do stands in its file. Test files claim more than their recogniser can, and less.
struct ostrel_model {
    ostrel::AnyModel model;
    ostrel_device const* device;
    std::string arch;
    std::string variant;
    ostrel::TextList languages;
    ostrel::TextList translate_targets;
    bool streaming;
    bool translate;
    bool language_detect;
    bool long_form;
    bool vocabulary;
    bool initial_prompt;
    std::int64_t max_audio_ms; // 0: no limit
    float load_ms;
};
