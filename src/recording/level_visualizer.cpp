#include "src/recording/level_visualizer.h"

#include "libs/base/speech.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include <kiss_fftr.h>

namespace sorvek {

// The first frequency of a band: they are narrow where speech has most of its sound.
static float band_start(std::size_t band)
{
    auto const position = static_cast<float>(band) / LevelVisualizer::band_count;
    return 400 + position * position * 3'600;
}

LevelVisualizer::LevelVisualizer()
    : m_fft(kiss_fftr_alloc(block_size, 0, nullptr, nullptr), [](void* state) { kiss_fftr_free(state); })
{
    for (std::size_t i = 0; i < block_size; ++i)
        m_window[i] = 0.5F * (1 - std::cos(2 * std::numbers::pi_v<float> * static_cast<float>(i) / block_size));
    m_pending.reserve(2 * block_size);
}

std::optional<LevelVisualizer::Levels> LevelVisualizer::push(std::span<float const> samples)
{
    m_pending.insert(m_pending.end(), samples.begin(), samples.end());
    if (m_pending.size() < block_size)
        return std::nullopt;
    auto const levels = analyse();
    m_pending.clear();
    return levels;
}

LevelVisualizer::Levels LevelVisualizer::analyse()
{
    std::array<float, block_size> block;
    auto const mean = std::accumulate(m_pending.begin(), m_pending.begin() + block_size, 0.0F) / block_size;
    for (std::size_t i = 0; i < block_size; ++i)
        block[i] = (m_pending[i] - mean) * m_window[i];
    std::array<kiss_fft_cpx, block_size / 2 + 1> spectrum;
    kiss_fftr(m_fft.get(), block.data(), spectrum.data());

    Levels levels;
    for (std::size_t band = 0; band < band_count; ++band) {
        auto const bin = [](float hertz) { return static_cast<std::size_t>(hertz * block_size / speech_rate); };
        auto const first = bin(band_start(band));
        auto const end = std::max(bin(band_start(band + 1)), first + 1);
        float power = 0;
        for (auto i = first; i < end; ++i)
            power += spectrum[i].r * spectrum[i].r + spectrum[i].i * spectrum[i].i;
        power /= static_cast<float>(end - first);
        auto const decibels = power <= 1e-12F ? -80.0F : 20 * std::log10(std::sqrt(power) / block_size);
        auto const loudness = std::clamp((decibels + 68) / 38, 0.0F, 1.0F);
        levels[band] = std::clamp(std::pow(loudness * 1.3F, 0.7F), 0.0F, 1.0F);
    }
    for (std::size_t band = 1; band + 1 < band_count; ++band)
        levels[band] = 0.15F * levels[band - 1] + 0.7F * levels[band] + 0.15F * levels[band + 1];
    return levels;
}

}
