/*
 * Drives a stream from build_input_stream against FakeAudio, which delivers packets and failures
 * on demand. The handlers turn both sound and errors into strings on a single channel, so a test
 * can check the order between them as well as their content. A typical test sets up the devices,
 * calls build, makes the fake deliver or fail, and reads the results one by one with next.
 */
#include "libs/recorder/input_stream.h"

#include "libs/platform/fake/audio.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace sorvek::recorder {
namespace {
    using namespace std::chrono_literals;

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
        // Makes a new channel and new handlers for the next build. What an earlier stream still
        // tells goes to the old channel and cannot mix with the new messages.
        void listen()
        {
            auto [sender, receiver] = make_channel<std::string>();
            handlers = { [sender](std::span<float const> samples) { (void)sender.send(fmt::format("{}", samples)); },
                [sender](Error const& error) { (void)sender.send(recorder_error_message(error)); } };
            heard = std::move(receiver);
        }
        // Uses the format of the first device, so a test has to set that before it builds. If
        // building fails, stream keeps what it held.
        Result<> build(Device device, std::optional<std::uint32_t> buffer_frames = {})
        {
            auto built = build_input_stream(device, { audio.devices[0].format, buffer_frames }, handlers);
            if (!built)
                return std::unexpected(built.error());
            // An earlier stream ends here, after its successor has been built.
            stream = std::move(*built);
            return stream->play();
        }
        Device microphone() { return { audio, AudioEndpoint { "mic" } }; }
        // Gives "nothing" when no message can be had, waiting 20 s at the longest, so a missing
        // message fails a comparison instead of hanging the test.
        std::string next() { return heard->receive(Clock::in(20s)).value_or("nothing"); }
    };

    TEST_F(InputStreamTest, HandsOnWhatTheDeviceHears)
    {
        audio.devices[0].format = { 48'000, 2 };
        ASSERT_TRUE(build(microphone()));
        std::array const samples { 1.0F, -0.5F };
        audio.deliver({ .data = samples.data(), .frames = 1 });
        EXPECT_EQ(next(), "[1, -0.5]");
        // A packet without data stands for silence: 2 frames of 2 channels become 4 zeros.
        audio.deliver({ .data = nullptr, .frames = 2 });
        EXPECT_EQ(next(), "[0, 0, 0, 0]");
    }

    TEST_F(InputStreamTest, ReportsLostSoundBeforeThePacketThatFollows)
    {
        ASSERT_TRUE(build(microphone()));
        float const sample = 1;
        audio.deliver({ .data = &sample, .frames = 1, .is_discontinuous = true });
        // Both packets carry the mark, yet just one error is expected, and it has to come ahead of
        // the second packet's sample.
        audio.deliver({ .data = &sample, .frames = 1, .is_discontinuous = true });
        EXPECT_EQ(next(), "[1]") << "before the first packet nothing is missed";
        EXPECT_EQ(next(), "a buffer underrun or overrun occurred");
        EXPECT_EQ(next(), "[1]");
    }

    TEST_F(InputStreamTest, EndsWithItsDevice)
    {
        ASSERT_TRUE(build(microphone()));
        audio.fail_stream(AudioFailure::DeviceInvalidated);
        EXPECT_EQ(next(), recorder_error_message(error_of(AudioFailure::DeviceInvalidated)));
        EXPECT_EQ(next(), "nothing") << "its thread and handlers are gone";
        EXPECT_FALSE(audio.stream_is_open());
        // The stream object outlives its thread, and a later command must come back as an error.
        EXPECT_EQ(stream->play().error(),
            refuse(RecorderErrorKind::StreamInvalidated, "Stream command channel closed").error());
    }

    TEST_F(InputStreamTest, LeavesTheHandlersForAnotherTry)
    {
        audio.buffer_failure = AudioFailure { audio_code(0x88890016) };
        // This try asks for 24'000 frames and is refused. The next one leaves the size open and
        // uses the same handlers, which must still work after the refusal.
        auto const refused = build(microphone(), 24'000);
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error(), pass_on("Failed to initialize audio client", *audio.buffer_failure).error());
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
        // From here on heard belongs to the second stream, which is opened by direction and so
        // follows the default device.
        listen();
        ASSERT_TRUE(build({ audio, AudioFlow::Input }));
        audio.change_default("headset");
        EXPECT_EQ(next(), "the input stream was invalidated");
        // An empty ID means that no default device is left, which is told with a different error
        // than a change to another device.
        audio.change_default("");
        EXPECT_EQ(next(), "no input device is available");
        float const sample = 1;
        audio.deliver({ .data = &sample, .frames = 1 });
        EXPECT_EQ(next(), "[1]") << "the stream goes on until its owner ends it";
    }

    TEST_F(InputStreamTest, MayEndInsideItsOwnHandler)
    {
        auto [sender, receiver] = make_channel<std::string>();
        handlers.on_error = [this, sender](Error const&) {
            // This destroys the stream in the middle of a call it is making. The handler still
            // uses its captured sender afterwards, so the stream must keep the running handler
            // alive until it returns.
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
        // In the first row both numbers are 0 and the channel count is the one reported, so it is
        // checked before the rate. A buffer size of 0 is refused, while an empty one is a valid
        // request.
        for (auto const& c : {
                 Case { { 0, 0 }, {}, "channel count must be at least 1" },
                 Case { { 0, 1 }, {}, "sample rate must be at least 1 Hz" },
                 Case { { 48'000, 1 }, 0, "buffer size must be greater than 0" },
             }) {
            audio.devices[0].format = c.format;
            EXPECT_EQ(build(microphone(), c.buffer_frames).error().detail, c.message);
        }
    }
}
}
