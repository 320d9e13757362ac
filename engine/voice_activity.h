#pragma once
#include "engine/model_file.h"
#include "engine/onnx.h"
#include <array>

namespace ostrel {

// Silero: says for each frame how likely it holds a voice.
class VoiceActivity {
public:
    static constexpr int sample_rate = 16000;
    static constexpr std::size_t frame_length = 512;

    static Result<VoiceActivity> load(ModelFile&);

    // What the model remembers of the frames before.
    struct Memory {
        std::array<float, 64> last_samples {};
        std::vector<float> state = std::vector<float>(2 * 128);
    };
    Result<float> probability(Memory&, std::span<float const, frame_length>);

private:
    explicit VoiceActivity(OnnxModel model)
        : m_model(std::move(model))
    {
    }
    OnnxModel m_model;
};

}
