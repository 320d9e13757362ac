#include "engine/speech/loudness.h"
#include <algorithm>
#include <cmath>
#include <numeric>

namespace ostrel {

namespace {

    constexpr float target_db = -14;
    constexpr float max_gain_db = 60;
    constexpr std::size_t shortest_part = 15 * 50; // frames
    constexpr std::size_t longest_part = 60 * 50;
    constexpr std::size_t shortest_pause = 15;

    float to_db(float power) { return 10 * std::log10(power + 1e-12f); }
    float to_factor(float db) { return std::pow(10.f, db / 20); }

    // The level that a share of the frames stays below.
    float quantile_db(std::span<float const> powers, double share)
    {
        std::vector<float> sorted(powers.begin(), powers.end());
        auto const place = sorted.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(sorted.size() - 1));
        std::nth_element(sorted.begin(), place, sorted.end());
        return to_db(*place);
    }

    // In frames. A pause stays below a third of the way from the background's level to that of speech. Where the two
    // are about the same, as in noise, no pause can be told.
    std::vector<std::size_t> middles_of_pauses(std::span<float const> powers)
    {
        auto const background_db = quantile_db(powers, 0.05);
        auto const speech_db = quantile_db(powers, 0.8);
        if (speech_db - background_db < 10)
            return {};
        auto const quiet_db = background_db + (speech_db - background_db) / 3;
        std::vector<std::size_t> middles;
        std::size_t length = 0;
        for (std::size_t i = 0; i <= powers.size(); ++i) {
            if (i < powers.size() && to_db(powers[i]) <= quiet_db) {
                ++length;
                continue;
            }
            if (length >= shortest_pause)
                middles.push_back(i - length / 2);
            length = 0;
        }
        return middles;
    }

}

std::vector<float> frame_powers(std::span<float const> samples)
{
    std::vector<float> powers;
    powers.reserve(samples.size() / loudness_frame);
    for (; samples.size() >= loudness_frame; samples = samples.subspan(loudness_frame)) {
        auto const frame = samples.first(loudness_frame);
        powers.push_back(std::transform_reduce(frame.begin(), frame.end(), 0.f, std::plus {}, [](float s) {
            return s * s;
        }) / static_cast<float>(loudness_frame));
    }
    return powers;
}

float speech_gain(std::span<float const> powers)
{
    std::vector<float> sorted(powers.begin(), powers.end());
    auto const middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    std::nth_element(sorted.begin(), middle, sorted.end());
    auto const sum = std::accumulate(middle, sorted.end(), 0.0);
    if (sum <= 0)
        return 0;
    auto const level_db = to_db(static_cast<float>(sum / static_cast<double>(sorted.end() - middle)));
    return to_factor(std::min(target_db - level_db, max_gain_db));
}

std::vector<std::size_t> part_starts(std::span<float const> powers, std::size_t n_parallel)
{
    std::vector<std::size_t> starts { 0 };
    if (powers.size() < 2 * shortest_part || n_parallel < 2)
        return starts;
    auto const pauses = middles_of_pauses(powers);
    auto const wanted = std::clamp(powers.size() / n_parallel, shortest_part, longest_part);
    for (std::size_t start = 0;;) {
        // The pause nearest to the wanted length. If there is none for longer than a part should be, the next one.
        std::size_t best = 0;
        for (auto const cut : pauses) {
            if (cut < start + shortest_part || cut + shortest_part > powers.size())
                continue;
            auto const distance
                = [&](std::size_t c) { return std::max(c - start, wanted) - std::min(c - start, wanted); };
            if (best == 0 || distance(cut) < distance(best))
                best = cut;
        }
        if (best == 0 || powers.size() - start < wanted + shortest_part)
            return starts;
        starts.push_back(best * loudness_frame);
        start = best;
    }
}

float LiveLevel::next_gain(float frame_power)
{
    // Follows a louder voice at once. Falls quickly at first, to find a quiet microphone's level, and later so slowly
    // that a pause for thought changes little.
    constexpr float first_fall = 0.2f; // in dB for each frame
    constexpr float later_fall = 0.02f;
    constexpr int n_first_frames = 3 * 50;
    auto const fall = m_n_frames++ < n_first_frames ? first_fall : later_fall;
    m_level_db = std::max(m_level_db - fall, to_db(frame_power));
    return to_factor(std::min(target_db - m_level_db, max_gain_db));
}

}
