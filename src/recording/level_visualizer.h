#pragma once
#include <array>
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <vector>

struct kiss_fftr_state;

namespace sorvek {

// Measures how loud 16 kHz sound is in 16 bands from 400 Hz to 4 kHz, for the bars of the overlay.
class LevelVisualizer {
public:
    static constexpr std::size_t band_count = 16;
    using Levels = std::array<float, band_count>; // 0 to 1

    LevelVisualizer();
    // New levels once 512 samples have come together.
    std::optional<Levels> push(std::span<float const> samples);

private:
    static constexpr std::size_t block_size = 512;

    Levels analyse();

    std::unique_ptr<kiss_fftr_state, void (*)(void*)> m_fft;
    std::array<float, block_size> m_window;
    std::vector<float> m_pending;
};

}
