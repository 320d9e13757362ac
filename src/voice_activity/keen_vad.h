#pragma once
#include "src/voice_activity/voice_activity.h"

namespace sorvek {

// Hears quiet voices, too. Detectors miss words that are much quieter than people usually speak. So two of the same
// kind hear each frame: one as it is, the other one 30 times louder, and either may take it for speech.
//
// Following the loudness instead would fail with every click of a key before a quiet word.
class KeenVad : public VoiceActivityDetector {
public:
    KeenVad(std::unique_ptr<VoiceActivityDetector> usual, std::unique_ptr<VoiceActivityDetector> keen)
        : m_usual(std::move(usual))
        , m_keen(std::move(keen))
    {
    }

    Result<VadFrame> push_frame(std::span<float const> frame) override;
    std::size_t frame_size() const override { return m_usual->frame_size(); }
    void reset() override
    {
        m_usual->reset();
        m_keen->reset();
    }

private:
    std::unique_ptr<VoiceActivityDetector> m_usual;
    std::unique_ptr<VoiceActivityDetector> m_keen;
    std::vector<float> m_louder;
};

}
