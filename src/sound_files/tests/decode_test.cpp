#include "src/sound_files/decode.h"

#include "libs/base/file.h"
#include "libs/base/tests/temporary_folder.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace sorvek {
namespace {
    // A second of 440 Hz at half level on the left, nothing on the right.
    void make_tone(std::filesystem::path const& path, std::string const& encoding)
    {
        auto const command = fmt::format(
            "ffmpeg -v error -f lavfi -i 'aevalsrc=sin(2*PI*440*t)/2|0:s=48000:d=1' {} {}", encoding, path.string());
        ASSERT_EQ(std::system(command.c_str()), 0) << command;
    }

    TEST(DecodeAudioFile, ReadsWhatPeopleHave)
    {
        TemporaryFolder const folder;
        struct Case {
            char const* name;
            char const* encoding;
            std::size_t padding; // the most that the encoder may add
        };
        for (auto const& c : {
                 Case { "16k.wav", "-ar 16000", 0 },
                 Case { "8bit.wav", "-ar 8000 -c:a pcm_u8", 0 },
                 Case { "24bit.wav", "-ar 44100 -c:a pcm_s24le", 0 },
                 Case { "float.aiff", "-ar 96000 -c:a pcm_f32be", 0 },
                 Case { "double.wav", "-c:a pcm_f64le", 0 },
                 Case { "a.flac", "-ar 22050", 0 },
                 Case { "alac.m4a", "-c:a alac", 0 },
                 Case { "adpcm.wav", "-c:a adpcm_ima_wav", 1'000 },
                 Case { "a.mp3", "-ar 44100", 1'500 },
                 Case { "aac.mov", "-c:a aac", 1'500 },
                 Case { "a.aac", "", 1'500 },
                 Case { "a.ogg", "", 1'500 },
                 Case { "a.opus", "", 1'500 },
                 Case { "a.webm", "", 1'500 },
                 Case { "video.mp4", "-f lavfi -i testsrc=d=1:s=32x32 -map 1:v -map 0:a", 1'500 },
             }) {
            make_tone(folder / c.name, c.encoding);
            auto const samples = decode_audio_file(folder / c.name);
            ASSERT_TRUE(samples) << c.name << ": " << samples.error().full_text();
            EXPECT_GE(samples->size(), 16'000) << c.name;
            EXPECT_LE(samples->size(), 16'000 + c.padding) << c.name;
            auto const middle = std::span { *samples }.subspan(4'000, 8'000);
            auto rises = 0;
            for (std::size_t i = 1; i < middle.size(); ++i)
                rises += middle[i - 1] < 0 && middle[i] >= 0;
            EXPECT_NEAR(rises, 220, 1) << c.name;
            EXPECT_NEAR(std::ranges::max(middle), 0.25, 0.02) << c.name;
        }
    }

    TEST(DecodeAudioFile, RefusesTheRestInWords)
    {
        TemporaryFolder const folder;
        make_tone(folder / "speech.wav", "-ar 16000 -ac 1");
        auto const wav = *read_file(folder / "speech.wav");
        auto const rate_of
            = [&](std::string const& four_bytes) { return std::string { wav }.replace(24, 4, four_bytes); };
        struct Case {
            char const* name;
            std::string content;
            std::string error;
        };
        using namespace std::string_literals;
        for (auto const& c : {
                 Case { "notes.txt", "Buy milk.\n",
                     "Not a supported audio or video file: Invalid data found when processing input" },
                 Case { "list.mp3", "#EXTM3U\n#EXTINF:1,\n" + (folder / "speech.wav").string() + "\n",
                     "Not a supported audio or video file: Invalid data found when processing input" },
                 Case { "hours.wav", rate_of("\1\0\0\0"s),
                     "Failed to set up resampling from 1 Hz: the rate must lie between 1000 and 768000 Hz" },
                 Case { "header.wav", wav.substr(0, 78), "The file has no audio" },
             }) {
            ASSERT_TRUE(write_file(folder / c.name, c.content));
            auto const samples = decode_audio_file(folder / c.name);
            EXPECT_EQ(samples ? "decoded" : samples.error().full_text(), c.error) << c.name;
        }
        EXPECT_EQ(decode_audio_file("/no/such.wav").error().full_text(),
            "Failed to open /no/such.wav: No such file or directory");
    }

    TEST(DecodeAudioFile, KeepsWhatDamageLeaves)
    {
        TemporaryFolder const folder;
        make_tone(folder / "whole.mp3", "");
        auto mp3 = *read_file(folder / "whole.mp3");
        mp3.replace(mp3.size() / 2, 100, 100, '\xFF');
        ASSERT_TRUE(write_file(folder / "damaged.mp3", mp3));
        EXPECT_GT(decode_audio_file(folder / "damaged.mp3").value().size(), 12'000);
        ASSERT_TRUE(write_file(folder / "cut.mp3", std::string_view { mp3 }.substr(0, mp3.size() / 2)));
        EXPECT_GT(decode_audio_file(folder / "cut.mp3").value().size(), 6'000);
    }
}
}
