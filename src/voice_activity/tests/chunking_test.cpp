#include "src/voice_activity/chunking.h"

#include <cmath>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using testing::ElementsAre;

    // Takes the samples themselves for probabilities.
    struct LiteralVad : FrameVad {
        // The planner only asks for speech_probabilities().
        Result<VadFrame> push_frame(std::span<float const>) override { return fail("not used"); }
        std::size_t frame_size() const override { return 256; }
        void reset() override { }
        Result<std::vector<float>> speech_probabilities(std::span<float const> samples) override
        {
            std::vector<float> probabilities;
            // The first sample speaks for its whole frame. analyse_speech() passes whole frames
            // only.
            for (std::size_t i = 0; i < samples.size(); i += 256)
                probabilities.push_back(samples[i]);
            return probabilities;
        }
    };

    struct Stretch {
        double seconds;
        float probability = 0.9F;
    };
    constexpr float silent = 0.1F;
    std::vector<float> audio(std::initializer_list<Stretch> stretches)
    {
        std::vector<float> samples;
        for (auto const& [seconds, probability] : stretches)
            samples.resize(samples.size() + static_cast<std::size_t>(seconds * 16'000), probability);
        return samples;
    }

    TEST(ChunkPlanner, CutsInPausesAndKeepsEverySample)
    {
        struct Case {
            char const* name;
            std::vector<float> audio;
            std::vector<double> pushed;   // seconds of the chunks that are settled before the end
            std::vector<double> finished; // and at the end
        };
        // Before the end, a cut needs more than 45 seconds pending, so 42 seconds wait and are
        // then halved. In "the longer pause", the silence of 0.1 seconds spans at most 7 frames
        // and is no pause at all. In "not the first seconds", the pause has its middle at 4.5
        // seconds, under the minimum of 5, so the cut falls at 40. In "a second is as good as a
        // minute", the pause around 12 seconds scores about 1 - 0.9, the one around 25 about 0.94
        // - 0.25.
        Case const cases[] = {
            { "short enough", audio({ { 40 } }), {}, { 40 } },
            { "nothing", {}, {}, {} },
            { "speech without a pause", audio({ { 50 } }), { 40 }, { 10 } },
            { "a rest too short for a chunk", audio({ { 42 } }), {}, { 21, 21 } },
            { "the longer pause", audio({ { 24.75 }, { 0.5, silent }, { 4.7 }, { 0.1, silent }, { 19.95 } }), { 25 },
                { 25 } },
            { "not the first seconds", audio({ { 4 }, { 1, silent }, { 43 } }), { 40 }, { 8 } },
            { "a second is as good as a minute", audio({ { 6 }, { 12, silent }, { 6.5 }, { 1, silent }, { 20 } }),
                { 25 }, { 20.5 } },
            { "a pause that may go on", audio({ { 20 }, { 30, silent } }), {}, { 35, 15 } },
            { "silence alone", audio({ { 60, silent } }), {}, { 30, 30 } },
        };
        for (auto const& c : cases) {
            ChunkPlanner planner { [] { return std::make_unique<LiteralVad>(); } };
            std::vector<float> taken;
            auto const take = [&] {
                std::vector<double> seconds;
                while (auto const chunk = planner.next()) {
                    taken.insert(taken.end(), chunk->begin(), chunk->end());
                    // Rounds to tenths of a second, since frame borders and padding move the cuts
                    // slightly.
                    seconds.push_back(std::round(static_cast<double>(chunk->size()) / 1'600) / 10);
                }
                return seconds;
            };
            for (int i = 0; i < 2; ++i) { // Another recording may follow.
                taken.clear();
                planner.push(c.audio);
                EXPECT_EQ(take(), c.pushed) << c.name;
                planner.finish();
                EXPECT_EQ(take(), c.finished) << c.name;
                // Compares the joined chunks with the input, so a lost, repeated or displaced
                // sample fails the case.
                EXPECT_TRUE(taken == c.audio) << c.name;
            }
        }
    }

    TEST(ChunkPlanner, OfTwoEqualPausesTakesTheFirst)
    {
        // Both score 0.25: 0.5 - 5 * 0.05 and 0.5 - 2.5 * 0.1. max_element() returns the first of
        // equals, and the 35 seconds after it need no further cut.
        SpeechPause const pauses[] = { { 25 * 16'000, 0.5 }, { 32 * 16'000 + 8'000, 0.5 } };
        EXPECT_THAT(choose_cut_points(pauses, 0, 60 * 16'000, 40 * 16'000), ElementsAre(25 * 16'000));
    }

    TEST(ChunkPlanner, LeavesTheRestWholeWithoutADetector)
    {
        int attempts = 0;
        ChunkPlanner planner { [&]() -> Result<std::unique_ptr<FrameVad>> {
            ++attempts;
            return fail("no detector");
        } };
        // The first push is long enough to ask for a detector and fails. The second one must not
        // ask again, and all 100 seconds come out as one chunk after finish().
        planner.push(audio({ { 50 } }));
        planner.push(audio({ { 50 } }));
        EXPECT_FALSE(planner.next());
        planner.finish();
        EXPECT_EQ(planner.next()->size(), 100U * 16'000);
        EXPECT_FALSE(planner.next());
        EXPECT_EQ(attempts, 1);
    }

    TEST(SpeechSegments, NeedEnoughSpeechAndEnoughSilence)
    {
        struct Case {
            std::string frames; // "v" speech, "." silence, "-" neither
            std::vector<SpeechSegment> segments;
        };
        auto const times = [](int count, char frame) { return std::string(static_cast<std::size_t>(count), frame); };
        // 15 voiced frames are 3840 samples and too short, 16 are 4096 and enough. Frames marked
        // "-" neither start speech nor end it, so in the third case speech runs to frame 36. 7
        // silent frames don't split speech, 8 do, and then each side gets 480 samples of the gap.
        Case const cases[] = {
            { times(10, '.') + times(15, 'v') + times(10, '.'), {} },
            { times(10, '.') + times(16, 'v') + times(10, '.'), { { 2560 - 480, 26 * 256 + 480 } } },
            { times(10, '-') + times(16, 'v') + times(10, '-'), { { 2560 - 480, 36 * 256 } } },
            { times(20, 'v') + times(7, '.') + times(20, 'v'), { { 0, 47 * 256 } } },
            { times(20, 'v') + times(8, '.') + times(20, 'v'),
                { { 0, 20 * 256 + 480 }, { 28 * 256 - 480, 48 * 256 } } },
        };
        for (auto const& c : cases) {
            std::vector<float> probabilities;
            for (auto const frame : c.frames)
                probabilities.push_back(frame == 'v' ? 0.5F : frame == '-' ? 0.35F : 0.34F);
            EXPECT_EQ(speech_segments(probabilities, 256, probabilities.size() * 256), c.segments) << c.frames;
        }
    }
}
}
