#pragma once
#include "src/voice_activity/voice_activity.h"

#include <array>

struct kiss_fftr_state;

namespace sorvek {

// Hears voices without the speech engine: it follows the noise in 20 bands of frequency, and takes for speech what
// stands out from it in several at once. It needs nothing but the samples and 8 µs a frame. Noise that is nearly as
// loud as the voice hides the voice from it.
class LiteVad : public FrameVad {
public:
    static constexpr std::size_t samples_per_frame = 256;

    LiteVad();

    Result<VadFrame> push_frame(std::span<float const> frame) override;
    Result<std::vector<float>> speech_probabilities(std::span<float const> samples) override;
    std::size_t frame_size() const override { return samples_per_frame; }
    void reset() override { m_state = {}; }

private:
    static constexpr std::size_t band_count = 20;
    static constexpr std::size_t window_size = 2 * samples_per_frame;
    using Bands = std::array<float, band_count>;

    // The noise of the last seconds is what was lowest meanwhile. It is looked for in a few blocks of frames, of which
    // the oldest one is forgotten at a time.
    static constexpr std::size_t frames_per_block = 60;
    struct State {
        std::array<float, window_size> samples {}; // the last two frames
        std::size_t frames = 0;
        Bands smoothed {};
        std::array<Bands, 4> lowest {}; // of each block
        Bands noise {};
        float probability = 0;
    };

    Result<float> predict(std::span<float const> frame);
    Bands band_energies();
    void follow_noise(Bands const& energies);

    State m_state;
    std::unique_ptr<kiss_fftr_state, void (*)(void*)> m_fft;
    std::array<float, window_size> m_window; // Hann
    std::array<std::size_t, band_count + 1> m_band_starts;
};

}
