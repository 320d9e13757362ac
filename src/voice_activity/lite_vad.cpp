/*
 * Estimates how likely speech is from frames of 256 samples, using the spectrum alone. predict()
 * slides each frame into a window of two, band_energies() measures the power in each band, and
 * follow_noise() updates the noise level before the bands are compared with it. push_frame()
 * applies a threshold to the result, while speech_probabilities() returns it as it is. Both
 * advance the same m_state, so frames must come in order, with reset() between unrelated
 * recordings.
 */
#include "src/voice_activity/lite_vad.h"

#include "libs/base/speech.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>

#include <fmt/format.h>

#include <kiss_fftr.h>

namespace sorvek {

namespace {
    constexpr float speech_threshold = 0.5F;

    // Moves a value towards a target by a share of the way: one share up, another one down.
    float approach(float value, float target, float up, float down)
    {
        return value + (target > value ? up : down) * (target - value);
    }
}

LiteVad::LiteVad()
    : m_fft(kiss_fftr_alloc(window_size, 0, nullptr, nullptr), [](void* state) { kiss_fftr_free(state); })
{
    for (std::size_t i = 0; i < window_size; ++i)
        m_window[i] = 0.5F * (1 - std::cos(2 * std::numbers::pi_v<float> * static_cast<float>(i) / window_size));

    // Bands as wide as the ear hears them, from 150 to 5000 Hz.
    auto const mel = [](float hertz) { return 2595 * std::log10(1 + hertz / 700); };
    for (std::size_t i = 0; i <= band_count; ++i) {
        auto const position = std::lerp(mel(150), mel(5000), static_cast<float>(i) / band_count);
        auto const hertz = 700 * (std::pow(10.0F, position / 2595) - 1);
        // Turns a frequency into the nearest bin of the spectrum. At 16 kHz a bin is 31.25 Hz
        // wide, so 150 Hz becomes bin 5 and 5000 Hz bin 160. Each band ends where the next one
        // starts.
        m_band_starts[i] = static_cast<std::size_t>(std::lround(hertz * window_size / speech_rate));
    }
}

Result<VadFrame> LiteVad::push_frame(std::span<float const> frame)
{
    if (frame.size() != samples_per_frame)
        return fail(fmt::format("expected {} samples, got {}", samples_per_frame, frame.size()));
    auto const probability = predict(frame);
    if (!probability)
        return std::unexpected(probability.error());
    return *probability >= speech_threshold ? VadFrame { true, frame } : VadFrame {};
}

Result<std::vector<float>> LiteVad::speech_probabilities(std::span<float const> samples)
{
    if (samples.size() % samples_per_frame != 0)
        return fail(fmt::format("expected whole {}-sample frames, got {} samples", samples_per_frame, samples.size()));
    std::vector<float> probabilities;
    probabilities.reserve(samples.size() / samples_per_frame);
    for (; !samples.empty(); samples = samples.subspan(samples_per_frame)) {
        auto const probability = predict(samples.first(samples_per_frame));
        if (!probability)
            return std::unexpected(probability.error());
        probabilities.push_back(*probability);
    }
    return probabilities;
}

Result<float> LiteVad::predict(std::span<float const> frame)
{
    // Comes before any change to the state: a NaN would stay in the running averages.
    if (!std::ranges::all_of(frame, [](float sample) { return std::isfinite(sample); }))
        return fail(Error::Kind::Malformed, "the lightweight detector's input contained a non-finite sample");
    auto& [samples, frames, smoothed, lowest, noise, probability] = m_state;
    // The newer half becomes the older one, which makes room for the frame behind it.
    std::ranges::copy(std::span { samples }.last(samples_per_frame), samples.begin());
    std::ranges::transform(
        frame, samples.end() - samples_per_frame, [](float sample) { return std::clamp(sample, -1.0F, 1.0F); });

    auto const energies = band_energies();
    follow_noise(energies);
    Bands above_noise;
    for (std::size_t band = 0; band < band_count; ++band)
        above_noise[band] = std::max(std::log10(energies[band] / noise[band]), 0.0F);
    constexpr std::size_t strongest = 6;
    // Puts the six greatest values first, in no particular order, which is enough for their mean.
    std::ranges::nth_element(above_noise, above_noise.begin() + strongest, std::greater {});
    auto const mean = std::reduce(above_noise.begin(), above_noise.begin() + strongest) / strongest;
    // A mean of 0.5 is the turning point. A mean of 1 aims at 0.998: from 0 the probability goes
    // to 0.499 and then 0.748, so the second frame crosses the threshold. Falling is slower: from
    // 1 in plain noise it passes 0.8, 0.64 and 0.51, and drops under 0.5 with the fourth frame.
    probability = approach(probability, 1 / (1 + std::exp(12 * (0.5F - mean))), 0.5F, 0.2F);
    ++frames;
    return probability;
}

LiteVad::Bands LiteVad::band_energies()
{
    std::array<float, window_size> windowed;
    std::ranges::transform(m_state.samples, m_window, windowed.begin(), std::multiplies {});
    std::array<kiss_fft_cpx, window_size / 2 + 1> spectrum;
    kiss_fftr(m_fft.get(), windowed.data(), spectrum.data());

    Bands energies;
    for (std::size_t band = 0; band < band_count; ++band) {
        float energy = 0;
        for (auto i = m_band_starts[band]; i < m_band_starts[band + 1]; ++i)
            energy += spectrum[i].r * spectrum[i].r + spectrum[i].i * spectrum[i].i;
        auto const bins = static_cast<float>(m_band_starts[band + 1] - m_band_starts[band]);
        // Divides by the number of bins so that wide and narrow bands compare. The small addend
        // keeps digital silence above zero, which the division and logarithm in predict() need.
        energies[band] = energy / (bins * window_size) + 1e-9F;
    }
    return energies;
}

void LiteVad::follow_noise(Bands const& energies)
{
    auto& [samples, frames, smoothed, lowest, noise, probability] = m_state;
    // The first window is half empty. A recording may begin with speech: most of the second one is no noise.
    if (frames <= 1) {
        // With the noise set to a tenth, each band stands out by 1 in these two frames.
        smoothed = energies;
        std::ranges::transform(energies, noise.begin(), [](float energy) { return energy / 10; });
        lowest.fill(energies);
        return;
    }
    // The blocks form a ring. One covers 60 * 256 samples, or 0.96 seconds, so the four reach back
    // 3.84 seconds at most. Starting a block again forgets its old minimum, and the loop below
    // fills it at once.
    auto& block = lowest[frames / frames_per_block % lowest.size()];
    if (frames % frames_per_block == 0)
        block.fill(std::numeric_limits<float>::max());
    for (std::size_t band = 0; band < band_count; ++band) {
        smoothed[band] += 0.2F * (energies[band] - smoothed[band]);
        block[band] = std::min(block[band], smoothed[band]);
        auto const floor = std::ranges::min(lowest, {}, [&](Bands const& bands) { return bands[band]; })[band];
        // Twice the minimum, because a minimum lies below the average. The level rises by 5% of
        // the distance a frame but falls by half of it, so a passing sound hardly lifts it.
        noise[band] = approach(noise[band], 2 * floor, 0.05F, 0.5F);
    }
}

}
