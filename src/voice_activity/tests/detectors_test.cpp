#include "libs/base/speech.h"
#include "src/settings/settings.h"
#include "src/sound_files/tests/spoken.h"
#include "src/voice_activity/lite_vad.h"
#include "src/voice_activity/silero_vad.h"
#include "src/voice_activity/smoothed_vad.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include <gtest/gtest.h>

namespace sorvek {
namespace {

    struct Scene {
        std::vector<float> samples;
        std::vector<bool> is_voice; // for each sample
    };
    // Sentences with pauses between them, and noise that is so many decibels louder than the voice.
    Scene scene(float noise_level)
    {
        Scene scene;
        float power = 0;
        for (auto const* sentence : { "open the window and close the door", "my friend lives in new york",
                 "the weather is nice today", "I called alice about the new garden" }) {
            auto const speech = speak(sentence);
            std::span const voice { speech.begin() + 3'200, speech.end() - 3'200 };
            power = std::inner_product(voice.begin(), voice.end(), voice.begin(), 0.0F) / voice.size();
            scene.samples.insert(scene.samples.end(), voice.begin(), voice.end());
            scene.is_voice.resize(scene.samples.size(), true);
            scene.samples.resize(scene.samples.size() + 24'000);
            scene.is_voice.resize(scene.samples.size(), false);
        }
        std::minstd_rand random;
        std::normal_distribution<float> noise { 0, std::sqrt(power) * std::pow(10.0F, noise_level / 20) };
        for (auto& sample : scene.samples)
            sample += noise(random);
        return scene;
    }

    TEST(Detectors, TellSpeechFromNoise)
    {
        auto const silero = SileroVad::load("resources/models/silero-vad-v6.2-F32.gguf").value();
        LiteVad lite;
        for (auto const noise_level : { -60.0F, -30.0F, -10.0F }) {
            auto const [samples, is_voice] = scene(noise_level);
            for (FrameVad* detector : { static_cast<FrameVad*>(silero.get()), static_cast<FrameVad*>(&lite) }) {
                detector->reset();
                auto const size = detector->frame_size();
                double heard[2] {}, all[2] {};
                for (std::size_t i = 0; i + size <= samples.size(); i += size) {
                    ++all[is_voice[i]];
                    heard[is_voice[i]] += detector->is_voice(std::span { samples }.subspan(i, size)).value();
                }
                auto const which = fmt::format("frames of {}, noise at {} dB", size, noise_level);
                EXPECT_GT(heard[true] / all[true], 0.9) << which;
                EXPECT_LT(heard[false] / all[false], 0.06) << which; // Speech fades out.
            }
        }
    }

    // A recording keeps whole sentences, however quiet, and no noise.
    TEST(Detectors, MissNoQuietWord)
    {
        auto const vad = build_recording_vad(VadBackend::Silero, [](VadBackend) -> Result<std::unique_ptr<FrameVad>> {
            return SileroVad::load("resources/models/silero-vad-v6.2-F32.gguf");
        }).value();
        auto const seconds_kept = [&](std::vector<float> const& sound, float loudness) {
            vad.detector->reset();
            std::vector<float> frame(vad.detector->frame_size());
            std::size_t kept = 0;
            for (std::size_t i = 0; i + frame.size() <= sound.size(); i += frame.size()) {
                for (std::size_t j = 0; j < frame.size(); ++j) // as a microphone with 16 bits tells it
                    frame[j] = std::round(sound[i + j] * loudness * 32'768) / 32'768;
                kept += vad.detector->push_frame(frame).value().samples.size();
            }
            return static_cast<double>(kept) / speech_rate;
        };
        auto speech = std::vector<float>(speech_rate / 2);
        for (auto const sample : speak("I called alice about the new garden and she will come"))
            speech.push_back(sample);
        std::minstd_rand random;
        std::normal_distribution<float> normal { 0, 0.1F };
        std::vector<float> noise(5 * speech_rate);
        std::ranges::generate(noise, [&] { return normal(random); });
        auto const usual = seconds_kept(speech, 1);
        for (auto const loudness : { 0.1F, 0.01F, 0.001F }) {
            EXPECT_GT(seconds_kept(speech, loudness), 0.95 * usual) << loudness;
            EXPECT_EQ(seconds_kept(noise, loudness), 0) << loudness;
        }
    }

    TEST(Detectors, RefuseWhatIsNoFrameAndGoOn)
    {
        LiteVad vad;
        std::vector<float> frame(256);
        auto const error = [&](auto const& result) { return result ? "" : result.error().message; };
        EXPECT_EQ(error(vad.push_frame(std::span { frame }.first(255))), "expected 256 samples, got 255");
        EXPECT_EQ(error(vad.speech_probabilities(std::span { frame }.first(255))),
            "expected whole 256-sample frames, got 255 samples");
        frame[7] = std::numeric_limits<float>::quiet_NaN();
        EXPECT_EQ(error(vad.push_frame(frame)), "the lightweight detector's input contained a non-finite sample");

        auto loud = speak("open the window and close the door");
        for (auto& sample : loud)
            sample *= 20;
        int voiced = 0;
        for (std::size_t i = 0; i + 256 <= loud.size(); i += 256) {
            auto const frame = std::span { loud }.subspan(i, 256);
            auto const result = vad.push_frame(frame).value();
            voiced += result.is_speech;
            EXPECT_TRUE(!result.is_speech || result.samples.data() == frame.data()) << "as it came, not cut to size";
        }
        EXPECT_GT(voiced, 80);
    }

    TEST(Detectors, DictationWorksWithoutTheModelFile)
    {
        // There are no resources beside this test.
        EXPECT_EQ(create_vad_backend(VadBackend::Silero)->frame_size(), LiteVad::samples_per_frame);
    }

}
}
