#include "src/voice_activity/smoothed_vad.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    constexpr std::size_t frame_size = 512;

    // Hears a voice in frames above 0 and fails for those below.
    struct ScriptedVad : FrameVad {
        Result<VadFrame> push_frame(std::span<float const> frame) override
        {
            if (frame[0] < 0)
                return fail("broken");
            return VadFrame { frame[0] > 0, frame };
        }
        std::size_t frame_size() const override { return sorvek::frame_size; }
        void reset() override { }
        Result<std::vector<float>> speech_probabilities(std::span<float const>) override { return {}; }
    };

    // What comes out for each frame: "." nothing, a digit that many frames, "!" an error. In the script "v" is a voiced
    // frame, "-" noise, "x" a frame that the detector fails for and "r" a reset.
    std::string answers(std::string_view script, std::size_t hangover = 3)
    {
        SmoothedVad vad { std::make_unique<ScriptedVad>() };
        vad.set_hangover_frames(hangover);
        std::string result;
        for (auto const c : script) {
            if (c == 'r') {
                vad.reset();
                continue;
            }
            std::vector<float> const frame(frame_size, c == 'v' ? 1 : c == 'x' ? -1 : 0);
            auto const answer = vad.push_frame(frame);
            if (!answer)
                result += '!';
            else if (!answer->is_speech)
                result += '.';
            else
                result += static_cast<char>('0' + answer->samples.size() / frame_size);
        }
        return result;
    }

    TEST(SmoothedVad, MakesUtterancesOfFrames)
    {
        struct Case {
            char const *name, *frames, *answers;
        };
        for (auto const& c : {
                 Case { "one voiced frame is no speech", "-v-v-", "....." },
                 Case { "the beginning comes with what was before it", "---vv", "....5" },
                 Case { "at most 450 ms of it, 15 frames", "--------------------vv",
                     "....................."
                     "@" },
                 Case { "speech goes on for the hangover", "vv-----", ".2111.." },
                 Case { "which a voice renews", "vv--v----",
                     ".211111"
                     "1." },
                 Case { "no frame comes twice", "vv-----vv",
                     ".2111..."
                     "4" },
                 Case { "a reset forgets", "vrv", ".." },
                 Case { "a reset ends speech", "vvr-vv", ".2..3" },
                 Case { "what was kept for an error isn't repeated", "--xvv", "..!.2" },
             })
            EXPECT_EQ(answers(c.frames), c.answers) << c.name;
    }

    TEST(SmoothedVad, TellsWhatItWithholds)
    {
        SmoothedVad vad { std::make_unique<ScriptedVad>() };
        vad.set_hangover_frames(1);
        for (auto const sample : { 1, 1, 0, 0, 0, 1 })
            ASSERT_TRUE(vad.push_frame(std::vector<float>(frame_size, static_cast<float>(sample))));
        auto const state = vad.debug_state().value();
        EXPECT_EQ(state.withheld_frames, 3);
        EXPECT_EQ(state.withheld_voiced_frames, 1);
        EXPECT_EQ(state.onset_counter, 1);
        EXPECT_FALSE(state.in_speech);
    }

    TEST(RecordingVad, KnowsBothLengthsOfSilence)
    {
        auto const vad = build_recording_vad({}, [](VadBackend) { return std::make_unique<ScriptedVad>(); });
        ASSERT_TRUE(vad);
        EXPECT_EQ(vad->hangover_frames, 15);
        EXPECT_EQ(vad->long_hangover_frames, 52);
    }
}
}
