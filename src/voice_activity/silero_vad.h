#pragma once
#include "libs/engine_binding/engine.h"
#include "src/voice_activity/voice_activity.h"

#include <filesystem>

namespace sorvek {

// Hears voices with a small neural network, which the speech engine runs in this process.
class SileroVad : public FrameVad {
public:
    // Each detector loads its own copy of the model.
    static Result<std::unique_ptr<SileroVad>> load(std::filesystem::path const& model);

    Result<VadFrame> push_frame(std::span<float const> frame) override;
    Result<std::vector<float>> speech_probabilities(std::span<float const> samples) override;
    std::size_t frame_size() const override { return m_session.frame_length(); }
    void reset() override { (void)m_session.reset(); }

private:
    explicit SileroVad(OstrelVadSession session)
        : m_session(std::move(session))
    {
    }
    OstrelVadSession m_session;
};

}
