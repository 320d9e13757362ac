#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace sorvek {

// Changes the sample rate of a stream, from any rate to any other, without delay: output frame n is the sound at the
// time of n / output_rate. Interleaved frames in, interleaved frames out.
//
//     Resampler resampler { 48'000, 16'000, 1 };
//     while (auto block = next_block()) resampler.push(*block, samples);
//     resampler.finish(resampler.frames_in() / 3, samples);
//
// One thread at a time. Building one takes about a millisecond.
class Resampler {
public:
    // Rates and channels are at least 1.
    Resampler(std::uint32_t input_rate, std::uint32_t output_rate, std::size_t channels);

    // Appends all output that the input so far decides.
    void push(std::span<float const> frames, std::vector<float>& output);
    // Appends the rest, until `total_frames` have come out since the start, as if silence followed.
    void finish(std::uint64_t total_frames, std::vector<float>& output);
    // Begins a new stream.
    void reset();

    std::uint64_t frames_in() const { return m_frames_in; }

private:
    void produce(std::uint64_t end, std::vector<float>& output);

    std::uint64_t m_input_rate;
    std::uint64_t m_output_rate;
    std::size_t m_reach;                     // input frames that the filter sees on each side
    std::size_t m_phases;                    // steps of the filter between two input frames
    std::vector<float> m_filter;             // m_phases + 1 rows of 2 * m_reach taps
    std::vector<std::vector<float>> m_input; // for each channel, what later output still needs
    std::uint64_t m_input_start = 0; // the frame at which m_input begins, counted with m_reach frames of lead-in
    std::uint64_t m_frames_in = 0;
    std::uint64_t m_frames_out = 0;
};

}
