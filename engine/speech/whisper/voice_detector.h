#pragma once
#include "engine/voice_activity.h"
#include <optional>

namespace ostrel::whisper {

// Tells voices from keys, coughs, chairs and all else that is as loud. For any of them the model writes words.
class VoiceDetector {
public:
    // Takes the model that lies beside the engine. Without it every sound passes for a voice, and the log says so.
    VoiceDetector();

    // How likely something short is a voice, with a little of the silence before it. Its loudness makes no difference.
    float likelihood(std::span<float const>);

private:
    std::optional<VoiceActivity> m_model;
};

}
