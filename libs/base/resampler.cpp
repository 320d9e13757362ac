#include "libs/base/resampler.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>
#include <numeric>

namespace sorvek {

namespace {
    // A sinc under a Blackman window. A tone of 1 kHz comes out with an error of 5e-6.
    constexpr double zero_crossings = 24; // on each side
    constexpr double cutoff = 0.95;       // of the lower Nyquist frequency
    constexpr double phases = 512;        // between two frames at the lower rate
    constexpr std::uint64_t most_exact_phases = 1024;

    using Four = float __attribute__((vector_size(16)));
    Four load(float const* from)
    {
        Four result;
        std::memcpy(&result, from, sizeof result);
        return result;
    }

    // The sum of a[i] * b[i]; count is a multiple of 8.
    float dot(float const* a, float const* b, std::size_t count)
    {
        Four even {}, odd {};
        for (std::size_t i = 0; i < count; i += 8) {
            even += load(a + i) * load(b + i);
            odd += load(a + i + 4) * load(b + i + 4);
        }
        even += odd;
        return even[0] + even[1] + even[2] + even[3];
    }
}

Resampler::Resampler(std::uint32_t input_rate, std::uint32_t output_rate, std::size_t channels)
    : m_input_rate(input_rate / std::gcd(input_rate, output_rate))
    , m_output_rate(output_rate / std::gcd(input_rate, output_rate))
    , m_input(channels)
{
    auto const bandwidth = cutoff * std::min(1.0, static_cast<double>(output_rate) / input_rate);
    auto const half_width = zero_crossings / bandwidth;
    m_reach = (static_cast<std::size_t>(std::ceil(half_width)) + 3) / 4 * 4;
    // Usual rates meet few different phases: with a row for each, none has to be made of two.
    m_phases
        = m_output_rate <= most_exact_phases ? m_output_rate : static_cast<std::size_t>(std::ceil(phases * bandwidth));

    auto const taps = 2 * m_reach;
    m_filter.resize((m_phases + 1) * taps);
    for (std::size_t phase = 0; phase <= m_phases; ++phase) {
        auto const row = std::span { m_filter }.subspan(phase * taps, taps);
        for (std::size_t tap = 0; tap < taps; ++tap) {
            auto const distance = static_cast<double>(tap) + 1 - static_cast<double>(m_reach)
                - static_cast<double>(phase) / static_cast<double>(m_phases);
            if (std::abs(distance) >= half_width)
                continue;
            auto const x = std::numbers::pi * bandwidth * distance;
            auto const window_angle = std::numbers::pi * distance / half_width;
            auto const window = 0.42 + 0.5 * std::cos(window_angle) + 0.08 * std::cos(2 * window_angle);
            row[tap] = static_cast<float>(window * (x == 0 ? 1 : std::sin(x) / x));
        }
        // Each row alone lets a constant through unchanged, or the rows' small differences would sound as a tone.
        auto const sum = std::accumulate(row.begin(), row.end(), 0.0);
        for (auto& tap : row)
            tap = static_cast<float>(tap / sum);
    }
    reset();
}

void Resampler::reset()
{
    for (auto& channel : m_input)
        channel.assign(m_reach, 0.0F);
    m_input_start = 0;
    m_frames_in = 0;
    m_frames_out = 0;
}

void Resampler::push(std::span<float const> frames, std::vector<float>& output)
{
    auto const channels = m_input.size();
    auto const count = frames.size() / channels;
    for (std::size_t c = 0; c < channels; ++c) {
        auto& channel = m_input[c];
        auto const start = channel.size();
        channel.resize(start + count);
        for (std::size_t i = 0; i < count; ++i)
            channel[start + i] = frames[i * channels + c];
    }
    m_frames_in += count;
    produce(std::numeric_limits<std::uint64_t>::max(), output);
}

void Resampler::finish(std::uint64_t total_frames, std::vector<float>& output)
{
    // Silence in pieces: the last frames may lie far behind the end of the input.
    while (m_frames_out < total_frames) {
        for (auto& channel : m_input)
            channel.resize(channel.size() + m_reach);
        produce(total_frames, output);
    }
}

void Resampler::produce(std::uint64_t end, std::vector<float>& output)
{
    auto const taps = 2 * m_reach;
    auto const available = m_input_start + m_input.front().size();
    // Where the next output frame lies. Counted on from frame to frame: dividing costs more than the filter.
    auto first = m_frames_out * m_input_rate / m_output_rate + 1; // of the input that it needs
    auto offset = m_frames_out * m_input_rate % m_output_rate;    // between two of them, in parts of m_output_rate
    auto const step = m_input_rate / m_output_rate;
    auto const offset_step = m_input_rate % m_output_rate;
    for (; m_frames_out < end && first + taps <= available; ++m_frames_out) {
        auto phase = offset;
        auto between = 0.0F;
        if (m_phases != m_output_rate) {
            phase = offset * m_phases / m_output_rate;
            between = static_cast<float>(offset * m_phases % m_output_rate) / static_cast<float>(m_output_rate);
        }
        auto const* const filter = &m_filter[phase * taps];
        for (auto const& channel : m_input) {
            auto const* const input = &channel[first - m_input_start];
            auto sample = dot(input, filter, taps);
            if (between > 0)
                sample += between * (dot(input, filter + taps, taps) - sample);
            output.push_back(sample);
        }
        first += step;
        offset += offset_step;
        if (offset >= m_output_rate) {
            offset -= m_output_rate;
            ++first;
        }
    }
    auto const done = std::min<std::size_t>(first - m_input_start, m_input.front().size());
    for (auto& channel : m_input)
        channel.erase(channel.begin(), channel.begin() + static_cast<std::ptrdiff_t>(done));
    m_input_start += done;
}

}
