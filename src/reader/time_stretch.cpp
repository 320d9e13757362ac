#include "src/reader/synthesis.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace sorvek {

// How alike two runs of samples are. Eight sums at once, since each addition waits for the one before.
static float likeness(float const* a, float const* b, std::size_t count)
{
    using Floats [[gnu::vector_size(16)]] = float;
    struct [[gnu::packed]] Unaligned {
        Floats values;
    };
    Floats sums[2] {};
    std::size_t i = 0;
    for (; i + 8 <= count; i += 8) {
        sums[0]
            += reinterpret_cast<Unaligned const*>(a + i)->values * reinterpret_cast<Unaligned const*>(b + i)->values;
        sums[1] += reinterpret_cast<Unaligned const*>(a + i + 4)->values
            * reinterpret_cast<Unaligned const*>(b + i + 4)->values;
    }
    auto const sum = sums[0] + sums[1];
    auto result = sum[0] + sum[1] + sum[2] + sum[3];
    for (; i < count; ++i)
        result += a[i] * b[i];
    return result;
}

// Lays pieces of the sound over each other, each taken from where it goes on most smoothly from the one before.
std::vector<float> time_stretch(std::vector<float> samples, std::uint32_t sample_rate, float factor)
{
    auto const length = samples.size();
    auto const window_length = std::size_t { sample_rate } * 30 / 1000 / 2 * 2;
    auto const hop = std::size_t { sample_rate } * 30 / 2000;
    auto const search_range = std::size_t { sample_rate } / 125;
    if (!(factor > 1.01f) || length < 3 * window_length || hop == 0)
        return samples;

    std::vector<float> window(window_length);
    for (std::size_t i = 0; i < window_length; ++i)
        window[i] = 0.5f
            - 0.5f
                * std::cos(2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(window_length));

    std::vector<float> output(static_cast<std::size_t>(static_cast<float>(length) / factor) + window_length);
    std::size_t previous = 0;
    std::size_t at = 0;
    for (; at + window_length <= output.size(); at += hop) {
        auto const nominal = static_cast<std::size_t>(factor * static_cast<float>(at));
        if (nominal + search_range + window_length >= length)
            break;
        std::size_t from = 0;
        if (at > 0) {
            auto best = std::numeric_limits<float>::lowest();
            for (auto start = nominal - std::min(nominal, search_range); start <= nominal + search_range; ++start) {
                auto const value = likeness(samples.data() + previous + hop, samples.data() + start, hop);
                if (value > best) {
                    best = value;
                    from = start;
                }
            }
        }
        for (std::size_t i = 0; i < window_length && from + i < length; ++i)
            output[at + i] += samples[from + i] * (at == 0 && i < hop ? 1 : window[i]);
        previous = from;
        if (from + 2 * hop >= length)
            break;
    }
    output.resize(std::min(at + hop, output.size()));
    return output;
}

}
