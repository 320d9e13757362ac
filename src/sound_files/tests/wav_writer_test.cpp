#include "src/sound_files/wav_writer.h"

#include "libs/base/file.h"
#include "libs/base/tests/temporary_folder.h"

#include <limits>

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    using namespace std::string_literals;

    TEST(WavWriter, WritesTheOneFormOfRecordings)
    {
        TemporaryFolder const folder;
        auto const path = folder / "a.wav";
        constexpr auto infinity = std::numeric_limits<float>::infinity();
        std::vector<float> const samples { 1, -1, 0.5, -0.5, 2, -2, std::numeric_limits<float>::quiet_NaN(), infinity,
            -infinity };
        ASSERT_TRUE(write_wav_16k_mono(path, std::vector<float>(10'000)));
        ASSERT_TRUE(write_wav_16k_mono(path, samples)); // Nothing of the longer one is left.
        EXPECT_EQ(*read_file(path),
            "RIFF\x36\0\0\0WAVE"
            "fmt \x10\0\0\0\x01\0\x01\0\x80\x3E\0\0\0\x7D\0\0\x02\0\x10\0"
            "data\x12\0\0\0"
            "\xFF\x7F\x01\x80\xFF\x3F\x01\xC0\xFF\x7F\0\x80\0\0\xFF\x7F\0\x80"s);
    }

    TEST(WavWriter, KeepsEarlierRecordingsAndSaysWhatFailed)
    {
        TemporaryFolder const folder;
        auto const path = folder / "a.wav";
        ASSERT_TRUE(write_wav_16k_mono(path, {}, ExistingFile::Refuse));
        EXPECT_EQ(read_file(path)->size(), 44);
        EXPECT_EQ(write_wav_16k_mono(path, std::vector<float>(9), ExistingFile::Refuse).error(),
            (Error { Error::Kind::AlreadyExists, "File exists" }));
        EXPECT_EQ(read_file(path)->size(), 44);
        EXPECT_EQ(write_wav_16k_mono(folder / "none/a.wav", {}).error().message, "No such file or directory");
        ASSERT_TRUE(std::filesystem::is_character_file("/dev/full"));
        EXPECT_EQ(write_wav_16k_mono("/dev/full", {}).error().message, "No space left on device");
        EXPECT_TRUE(std::filesystem::exists("/dev/full")) << "no device is deleted";
    }
}
}
