#include "engine/speech/whisper/voice_detector.h"
#include "engine/include/ostrel.h"
#include "engine/library.h"
#include "engine/log.h"
#include "engine/speech/whisper/voice_level.h"
#include <algorithm>
#include <cmath>
#include <functional>

namespace ostrel::whisper {

namespace {

    constexpr float usual_db = -20;          // of a voice at its loudest
    constexpr std::size_t shortest_word = 5; // frames of 32 ms

    Result<VoiceActivity> load_model()
    {
        auto file = ModelFile::open(library_folder() / "silero-vad.gguf");
        return file ? VoiceActivity::load(*file) : std::unexpected(file.error());
    }

}

VoiceDetector::VoiceDetector()
{
    if (auto model = load_model())
        m_model = std::move(*model);
    else
        log(OSTREL_LOG_WARN, "noise is taken for speech: the engine lacks silero-vad.gguf. " + model.error().detail);
}

float VoiceDetector::likelihood(std::span<float const> sound)
{
    constexpr auto length = VoiceActivity::frame_length;
    if (!m_model)
        return 1;
    float loudest_db = -100;
    for (auto rest = sound; rest.size() >= length; rest = rest.subspan(length))
        loudest_db = std::max(loudest_db, power_db(rest.first(length)));
    auto const factor = std::pow(10.f, (usual_db - loudest_db) / 20);

    VoiceActivity::Memory memory;
    std::array<float, length> frame;
    std::vector<float> voices(shortest_word);
    for (; !sound.empty(); sound = sound.subspan(std::min(sound.size(), length))) {
        frame.fill(0);
        std::ranges::transform(sound.first(std::min(sound.size(), length)), frame.begin(),
            [&](float sample) { return std::clamp(factor * sample, -1.f, 1.f); });
        auto const probability = m_model->probability(memory, frame);
        voices.push_back(probability.value_or(1));
    }
    std::ranges::nth_element(voices, voices.begin() + shortest_word - 1, std::greater());
    return voices[shortest_word - 1];
}

}
