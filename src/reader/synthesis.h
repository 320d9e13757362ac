#pragma once
#include "libs/voice/voice.h"

#include <optional>
#include <string_view>

namespace sorvek {

struct SynthesisRequest {
    std::string text;     // one sentence
    std::string language; // one of reading_languages()
    std::string voice;    // "F1" to "M5"
    std::optional<std::filesystem::path>
        voice_folder {}; // of the downloaded voices; without it the one that ships speaks
    float speed = 1;     // 0.75 to 3
    float pause = 0;     // seconds of silence behind the sentence, at speed 1
};

// Speaks one sentence after the other. The models of the downloaded voices are loaded by the first sentence that needs
// them. One thread at a time; blocks.
class TtsEngine {
public:
    // The same request always gives the same samples. Errors never hold the text.
    Result<Sound> run(SynthesisRequest const&);
    void unload(); // Gives the models' memory back. The next sentence loads them again.

private:
    Result<> load(std::filesystem::path const& voice_folder);
    Result<> choose_voice(std::filesystem::path const& voice_folder, std::string const& voice);
    Result<Sound> speak(SynthesisRequest const&);

    std::unique_ptr<VoiceModels> m_models;
    VoiceFormat m_format;
    std::vector<std::int64_t> m_token_ids; // by code point
    std::string m_voice;
    VoiceStyle m_style; // outlives the models
};

// What the models are given: "<en>It's ten o'clock.</en>".
std::string prepare_tts_text(std::string_view text, std::string_view language);
// Plays faster at the same pitch. Below 1.01 and for less than a tenth of a second nothing changes.
std::vector<float> time_stretch(std::vector<float> samples, std::uint32_t sample_rate, float factor);

}
