#include "libs/audio_io/input_stream.h"

#include "libs/audio_io/sample_format.h"
#include "libs/platform/fake/audio.h"

#include <cstring>

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace sorvek::audio_io {
namespace {
    using namespace std::chrono_literals;

    template<typename T>
    std::string text_of(InputData const& data)
    {
        return fmt::format("{}", std::span { static_cast<T const*>(data.address), data.length });
    }
    std::string text_of(InputData const& data)
    {
        switch (data.format) {
        case SampleFormat::U8:
            return text_of<std::uint8_t>(data);
        case SampleFormat::I16:
            return text_of<std::int16_t>(data);
        case SampleFormat::U16:
            return text_of<std::uint16_t>(data);
        case SampleFormat::I24:
            return text_of<std::int32_t>(data);
        case SampleFormat::U24:
            return text_of<std::uint32_t>(data);
        case SampleFormat::U64:
            return text_of<std::uint64_t>(data);
        case SampleFormat::F32:
            return text_of<float>(data);
        default:
            return "?";
        }
    }

    struct InputStreamTest : testing::Test {
        FakeAudio audio;
        std::unique_ptr<InputStream> stream;
        InputHandlers handlers;
        std::optional<Receiver<std::string>> heard; // what the stream told, one by one

        InputStreamTest()
        {
            audio.devices = { { .id = "mic", .is_default = true } };
            listen();
        }
        void listen()
        {
            auto [sender, receiver] = make_channel<std::string>();
            handlers = { [sender](InputData const& data, auto const&) { (void)sender.send(text_of(data)); },
                [sender](AudioIoError const& error) { (void)sender.send(error_text(error)); } };
            heard = std::move(receiver);
        }
        AudioIoResult<> build(Device device, std::optional<std::uint32_t> buffer_frames = {})
        {
            auto built = build_input_stream(device, { audio.devices[0].format, buffer_frames }, handlers);
            if (!built)
                return std::unexpected(built.error());
            stream = std::move(*built);
            return stream->play();
        }
        Device microphone() { return { audio, AudioEndpoint { "mic" } }; }
        std::string next() { return heard->receive(Clock::in(20s)).value_or("nothing"); }
    };

    TEST_F(InputStreamTest, HandsOnEachFormat)
    {
        struct Case {
            SampleFormat format;
            std::vector<std::uint64_t> memory;
            std::string samples, silence;
        };
        for (auto const& c : {
                 Case { SampleFormat::U8, { 0xFF01 }, "[1, 255]", "[128, 128]" },
                 Case { SampleFormat::I16, { 0x8000'0001 }, "[1, -32768]", "[0, 0]" },
                 Case { SampleFormat::U16, { 0x8000'0001 }, "[1, 32768]", "[32768, 32768]" },
                 // The lowest byte of the container is of no matter.
                 Case { SampleFormat::I24, { 0x8000'0000'7FFF'FF55 }, "[8388607, -8388608]", "[0, 0]" },
                 Case { SampleFormat::U24, { 0x0080'0000'00FF'FFFF }, "[16777215, 8388608]", "[8388608, 8388608]" },
                 Case { SampleFormat::U64, { 1, 2 }, "[1, 2]", "[9223372036854775808, 9223372036854775808]" },
                 Case { SampleFormat::F32, { 0xBF00'0000'3F80'0000 }, "[1, -0.5]", "[0, 0]" },
             }) {
            audio.devices[0].format = { 48'000, 2, c.format };
            listen();
            ASSERT_TRUE(build(microphone()));
            audio.deliver({ .data = c.memory.data(), .frames = 1 });
            EXPECT_EQ(next(), c.samples) << sample_format_name(c.format);
            audio.deliver({ .data = nullptr, .frames = 1 });
            EXPECT_EQ(next(), c.silence) << sample_format_name(c.format);
        }
    }

    TEST_F(InputStreamTest, ReportsLostSoundBeforeThePacketThatFollows)
    {
        ASSERT_TRUE(build(microphone()));
        float const sample = 1;
        audio.deliver({ .data = &sample, .frames = 1, .is_discontinuous = true });
        audio.deliver({ .data = &sample, .frames = 1, .start = { .frames = 1 }, .is_discontinuous = true });
        EXPECT_EQ(next(), "[1]") << "before the first packet nothing is missed";
        EXPECT_EQ(next(), "A buffer underrun or overrun occurred.");
        EXPECT_EQ(next(), "[1]");
    }

    TEST_F(InputStreamTest, EndsWithItsDevice)
    {
        ASSERT_TRUE(build(microphone()));
        audio.fail_stream(AudioFailure::DeviceInvalidated);
        EXPECT_EQ(next(), error_text(error_of(AudioFailure::DeviceInvalidated)));
        EXPECT_EQ(next(), "nothing") << "its thread and handlers are gone";
        EXPECT_FALSE(audio.stream_is_open());
        EXPECT_EQ(stream->play().error(),
            (AudioIoError { AudioIoErrorKind::StreamInvalidated, "Stream command channel closed" }));
    }

    TEST_F(InputStreamTest, LeavesTheHandlersForAnotherTry)
    {
        audio.buffer_failure = AudioFailure { audio_code(0x88890016) };
        auto const refused = build(microphone(), 24'000);
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error(), error_with_context("Failed to initialize audio client", *audio.buffer_failure));
        ASSERT_TRUE(build(microphone()));
        float const sample = 1;
        audio.deliver({ .data = &sample, .frames = 1 });
        EXPECT_EQ(next(), "[1]");
    }

    TEST_F(InputStreamTest, TellsThatAnotherDeviceIsTheDefault)
    {
        audio.devices.push_back({ .id = "headset" });
        ASSERT_TRUE(build(microphone()));
        EXPECT_FALSE(audio.is_watched()) << "a device of its own has nothing to do with the default";
        listen();
        ASSERT_TRUE(build({ audio, AudioFlow::Input }));
        audio.change_default("headset");
        EXPECT_EQ(next(), "The stream configuration is no longer valid and must be rebuilt.");
        audio.change_default("");
        EXPECT_EQ(next(), "The requested audio device is not available. It may have been disconnected.");
        float const sample = 1;
        audio.deliver({ .data = &sample, .frames = 1 });
        EXPECT_EQ(next(), "[1]") << "the stream goes on until its owner ends it";
    }

    TEST_F(InputStreamTest, MayEndInsideItsOwnHandler)
    {
        auto [sender, receiver] = make_channel<std::string>();
        handlers.on_error = [this, sender](AudioIoError const&) {
            stream.reset();
            (void)sender.send("ended");
        };
        heard = std::move(receiver);
        ASSERT_TRUE(build(microphone()));
        audio.fail_stream(AudioFailure::DeviceInvalidated);
        EXPECT_EQ(next(), "ended");
    }

    TEST_F(InputStreamTest, RefusesWhatNoDeviceDelivers)
    {
        struct Case {
            AudioFormat format;
            std::optional<std::uint32_t> buffer_frames;
            std::string message;
        };
        for (auto const& c : {
                 Case { { 0, 0 }, {}, "channel count must be at least 1" },
                 Case { { 0, 1 }, {}, "sample rate must be at least 1 Hz" },
                 Case { { 48'000, 1 }, 0, "buffer size must be greater than 0" },
                 Case { { 48'000, 1, SampleFormat::DsdU8 }, {},
                     "Stream configuration could not be converted to a compatible format" },
             }) {
            audio.devices[0].format = c.format;
            EXPECT_EQ(build(microphone(), c.buffer_frames).error().message, c.message);
        }
    }
}
}
