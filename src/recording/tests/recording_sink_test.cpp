#include "src/recording/recording_sink.h"

#include <cmath>
#include <numbers>

#include <gmock/gmock.h>

namespace sorvek {
namespace {
    // Takes every second frame for speech, and fails once.
    struct AlternatingVad : VoiceActivityDetector {
        int frames = 0;
        Result<VadFrame> push_frame(std::span<float const> frame) override
        {
            if (++frames == 3)
                return fail("broken");
            return VadFrame { frames % 2 == 0, frame };
        }
        std::size_t frame_size() const override { return 2; }
        void reset() override { }
    };

    TEST(LevelVisualizer, ShowsATone)
    {
        LevelVisualizer visualizer;
        std::vector<float> tone;
        for (int i = 0; i < 640; ++i)
            tone.push_back(static_cast<float>(0.1 * std::sin(2 * std::numbers::pi * 1'000 * i / 16'000)));
        EXPECT_FALSE(visualizer.push(std::span { tone }.first(511)));
        auto const levels = visualizer.push(std::span { tone }.subspan(511));
        ASSERT_TRUE(levels);
        // 1 kHz lies in band 6, which reaches from 906 to 1,089 Hz.
        EXPECT_EQ(std::ranges::max_element(*levels) - levels->begin(), 6);
        EXPECT_NEAR((*levels)[6], 0.73, 0.02);
        EXPECT_EQ((*levels)[0], 0);
        EXPECT_EQ((*levels)[15], 0);
        EXPECT_FALSE(visualizer.push(std::span { tone }.first(511))) << "the rest of a block is not carried over";
    }

    TEST(RecordingSink, KeepsWhatTheDetectorSaysHoweverLateItComes)
    {
        enum class Detector { None, AtOnce, Late, Never };
        struct Case {
            Detector detector;
            std::vector<float> kept, kept_at_once;
        };
        // The frame that fails is kept; the last one comes with its padding.
        for (auto const& c : {
                 Case { Detector::None, { 1, 1, 2, 2, 3, 3, 4 }, { 1, 1, 2, 2, 3, 3 } },
                 Case { Detector::AtOnce, { 2, 2, 3, 3, 4, 0 }, { 2, 2, 3, 3 } },
                 Case { Detector::Late, { 2, 2, 3, 3, 4, 0 }, {} },
                 Case { Detector::Never, { 1, 1, 2, 2, 3, 3, 4 }, {} },
             }) {
            std::vector<float> passed_on;
            auto [first, first_samples] = make_reply<std::monostate>();
            auto vad = make_reply<RecordingVad>();
            std::optional answer { std::move(vad.first) };
            auto const give_vad = [&] { (*answer)({ std::make_unique<AlternatingVad>(), 0, 0 }); };
            RecordingSink sink { std::move(first),
                c.detector == Detector::None ? std::nullopt : std::optional { std::move(vad.second) }, [](auto) {},
                [&](auto samples) { passed_on.insert(passed_on.end(), samples.begin(), samples.end()); } };
            if (c.detector == Detector::AtOnce)
                give_vad();
            EXPECT_EQ(first_samples.wait(Clock::time_point {}).error(), WaitFailure::TooLate);
            for (auto const sample : { 1.0F, 2.0F, 3.0F })
                sink.on_chunk(std::array { sample, sample }, 2, 1, 16'000);
            EXPECT_TRUE(first_samples.wait());
            EXPECT_EQ(passed_on, c.kept_at_once);
            sink.on_chunk(std::array { 4.0F, 0.0F }, 1, 1, 16'000);
            if (c.detector == Detector::Late)
                give_vad();
            answer.reset();
            sink.finish();
            EXPECT_EQ(sink.take_samples(), c.kept);
            EXPECT_EQ(passed_on, c.kept);
            EXPECT_FALSE(sink.is_silent());
        }
    }

    TEST(RecordingSink, NoticesAMuteMicrophone)
    {
        RecordingSink sink { make_reply<std::monostate>().first, {}, [](auto) {}, [](auto) {} };
        EXPECT_FALSE(sink.is_silent()) << "nothing came yet";
        sink.on_chunk(std::array { 0.0F, 0.0F }, 2, 1, 16'000);
        EXPECT_TRUE(sink.is_silent());
        sink.on_chunk(std::array { 0.0F, NAN }, 2, 1, 16'000);
        EXPECT_FALSE(sink.is_silent());
    }
}
}
