#include "libs/base/resampler.h"

#include <cmath>
#include <numbers>

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    // A second of a tone in each channel, interleaved; channel c is c + 1 times as high as the first.
    std::vector<float> tones(double hertz, std::uint32_t rate, std::size_t channels)
    {
        std::vector<float> samples;
        for (std::uint32_t frame = 0; frame < rate; ++frame)
            for (std::size_t c = 0; c < channels; ++c)
                samples.push_back(static_cast<float>(
                    0.5 * std::sin(2 * std::numbers::pi * hertz * static_cast<double>(c + 1) * frame / rate)));
        return samples;
    }

    TEST(Resampler, KeepsTonesInPlace)
    {
        struct Case {
            std::uint32_t from, to;
            std::size_t channels, block;
        };
        // 47,999 and 16,000 have no common factor.
        for (auto const& c : { Case { 48'000, 16'000, 1, 480 }, Case { 44'100, 16'000, 2, 441 },
                 Case { 47'999, 16'000, 1, 1 }, Case { 8'000, 16'000, 2, 8'000 }, Case { 768'000, 1'000, 1, 7'680 } }) {
            auto const hertz = std::min(c.from, c.to) / 16.0;
            auto const input = tones(hertz, c.from, c.channels);
            Resampler resampler { c.from, c.to, c.channels };
            // The second round would show what the first one left behind.
            for (int round = 0; round < 2; ++round) {
                resampler.reset();
                std::vector<float> output;
                for (std::size_t i = 0; i < input.size(); i += c.block * c.channels)
                    resampler.push(
                        std::span { input }.subspan(i).first(std::min(c.block * c.channels, input.size() - i)), output);
                EXPECT_LE(output.size(), c.to * c.channels);
                resampler.finish(c.to, output);
                auto const expected = tones(hertz, c.to, c.channels);
                ASSERT_EQ(output.size(), expected.size());
                // At both ends the tone begins and breaks off, which no filter follows.
                float worst = 0;
                for (auto i = expected.size() / 8; i < expected.size() * 7 / 8; ++i)
                    worst = std::max(worst, std::abs(output[i] - expected[i]));
                EXPECT_LT(worst, 2e-5) << c.from << " to " << c.to;
            }
        }
    }

    TEST(Resampler, SilencesWhatTheLowerRateCannotCarry)
    {
        auto const input = tones(10'000, 48'000, 1);
        Resampler resampler { 48'000, 16'000, 1 };
        std::vector<float> output;
        resampler.push(input, output);
        float loudest = 0;
        for (auto i = output.size() / 8; i < output.size(); ++i)
            loudest = std::max(loudest, std::abs(output[i]));
        EXPECT_LT(loudest, 1e-4);
    }
}
}
