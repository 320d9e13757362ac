/*
 * Runs a whole recorder on FakeMicrophone: opening, recording into a sink, stopping, closing, and
 * what happens when the device, the sink or the caller misbehaves. The sink is handed over to
 * start_recording and comes back with the stopped recording or with a refused start. Because the
 * microphone plays a ramp, a lost or repeated sample shows as a step other than 1. Tests mostly
 * wait for a condition with a generous deadline and shorten just the limit they are about.
 */
#include "libs/recorder/recorder.h"
#include "libs/recorder/tests/fake_microphone.h"

#include <future>

#include <gmock/gmock.h>

namespace sorvek::recorder {
namespace {
    using namespace std::chrono_literals;

    struct KeepingSink : RecorderSink {
        std::vector<float> samples;
        std::function<void()> on_each_chunk = [] {};

        void on_chunk(std::span<float const> chunk, std::size_t frames, std::uint16_t channels, std::uint32_t) override
        {
            // A chunk can be longer than its sound, as a last one is filled up with zeros. Taking
            // frames * channels samples leaves that filling out, which would otherwise break the
            // ramp.
            samples.insert(
                samples.end(), chunk.begin(), chunk.begin() + static_cast<std::ptrdiff_t>(frames * channels));
            // Comes after the samples are stored, so a function that throws or blocks here does so
            // with its chunk already kept.
            on_each_chunk();
        }
    };

    // The cast holds because the tests pass in KeepingSink objects. The reference points into the
    // sink, so stopped has to outlive it.
    std::vector<float> const& samples_of(StoppedRecording const& stopped)
    {
        return static_cast<KeepingSink const&>(*stopped.sink).samples;
    }

    bool becomes_true(auto condition)
    {
        auto const deadline = Clock::in(20s);
        while (!condition() && Clock::now() < deadline)
            std::this_thread::sleep_for(1ms);
        // The condition runs once more for the result, so it has to be one that stays true once it
        // has become true.
        return condition();
    }

    struct RecorderTest : testing::Test {
        std::shared_ptr<FakeMicrophone> microphone = std::make_shared<FakeMicrophone>();
        // Each test shortens only the limits that it runs into: a busy machine must not run into others.
        RecorderTimeouts timeouts;

        Result<std::unique_ptr<Recorder>> open(RecorderOptions options = { .frames_per_chunk = 50 })
        {
            return open_capture(options, microphone, timeouts);
        }
        void hear(std::uint32_t frames)
        {
            // heard counts samples, which equals frames as long as the microphone has one channel.
            // The wait ends when the microphone has made the samples, which does not mean that the
            // sink has them yet.
            auto const end = microphone->heard + frames;
            ASSERT_TRUE(becomes_true([&] { return microphone->heard >= end; }));
        }
    };

    TEST_F(RecorderTest, LosesNothingOverManyRecordings)
    {
        auto const recorder = *open();
        // One recorder serves all these recordings, so what is left over from one would show up in
        // the next. A length of 0 stops right after the start.
        for (std::uint32_t length : { 0, 1, 700, 40, 2'000, 0, 333 }) {
            auto const before = microphone->heard.load();
            ASSERT_TRUE(recorder->start_recording(std::make_unique<KeepingSink>()));
            hear(length);
            // Read before the stop is asked for: all samples counted here must be in the
            // recording, even those that are still on their way to the sink.
            auto const last = microphone->heard.load();
            auto const stopped = recorder->stop_recording();
            ASSERT_TRUE(stopped);
            EXPECT_FALSE(stopped->failure);
            EXPECT_EQ(stopped->dropped_frames, 0);

            auto const& samples = samples_of(*stopped);
            // Holds for a length of 0 too, since a stop is answered after one more buffer has been
            // taken in.
            ASSERT_FALSE(samples.empty());
            for (std::size_t i = 1; i < samples.size(); ++i)
                ASSERT_EQ(samples[i], samples[i - 1] + 1) << "at " << i;
            // If 700 samples were made before the start, the next has the value 700, so the
            // recording may begin at 700 or earlier but not at 701.
            EXPECT_LE(samples.front(), static_cast<float>(before)) << "the beginning is there";
            // If last is 1'400, the newest sample has the value 1'399, so back() + 1 must reach
            // 1'400.
            EXPECT_GE(samples.back() + 1, static_cast<float>(last)) << "what was heard before the stop is there";
        }
        EXPECT_FALSE(recorder->is_failed());
        EXPECT_TRUE(recorder->close_recorder());
        EXPECT_EQ(microphone->open_streams, 0);
        EXPECT_TRUE(recorder->close_recorder()) << "a second close has nothing to do";
    }

    TEST_F(RecorderTest, RefusesWhatItCannotDeliver)
    {
        // Two channels, numbered 0 and 1, make channel 2 the first that does not exist.
        microphone->format.channels = 2;
        auto const refusal = [&](RecorderOptions options) { return recorder_error_message(open(options).error()); };
        EXPECT_EQ(refusal({ .sample_rate = 999 }),
            "the requested format is not supported: sample_rate 999 Hz is outside 1000..=768000 Hz");
        EXPECT_EQ(refusal({ .frames_per_chunk = 0 }),
            "the requested format is not supported: frames_per_chunk must be at least 1");
        // At 16'000 Hz the limit of 10 s is 160'000 frames, so this is the smallest count that is
        // refused.
        EXPECT_EQ(refusal({ .frames_per_chunk = 160'001 }),
            "Mic (Fake) cannot deliver the requested format: frames_per_chunk 160001 is more than 10 s at 16000 Hz");
        EXPECT_EQ(refusal({ .channel_selection = ChannelSelection::single(2) }),
            "Mic (Fake) has no such channel: channel 2 requested; the device has 2 (numbered from 0)");
        EXPECT_EQ(refusal({ .device = "fake:2" }), "no input device is available: No input device with ID fake:2");

        auto const opened = open({ .sample_rate = 8'000 });
        ASSERT_TRUE(opened);
        // No chunk size was asked for; 80 frames at 8'000 Hz are 10 ms. The two channels of the
        // device come out as one.
        EXPECT_EQ((*opened)->description().frames_per_chunk, 80);
        EXPECT_EQ((*opened)->description().channels, 1);
    }

    TEST_F(RecorderTest, GivesUpADeviceThatOpensTooLate)
    {
        timeouts.open = 20ms;
        std::promise<void> platform_answers;
        // Blocks the opening until the promise is kept. The future is shared because std::function
        // needs a copyable target and because two openings wait on it.
        microphone->while_opening = [answer = platform_answers.get_future().share()] { answer.wait(); };
        auto const opened = open();
        ASSERT_FALSE(opened);
        EXPECT_EQ(recorder_error_message(opened.error()),
            "the input device did not finish opening in time: no result within 0.0 s");
        // The last argument below says when the waiting began. With a limit of 1 h and a start 1 h
        // ago no time is left, so the call must fail without waiting that hour.
        timeouts.open = 1h;
        EXPECT_FALSE(open_capture({}, microphone, timeouts, Clock::now() - 1h)) << "the user has waited long enough";
        platform_answers.set_value();
        // The late stream belongs to nobody: it is opened and released, or the microphone would stay in use.
        EXPECT_TRUE(becomes_true([&] { return microphone->heard > 0 || microphone.use_count() == 1; }));
        // No open streams is also what one sees before the late stream has started. The wait above
        // rules that out by asking first for sound or for a microphone that has been let go.
        EXPECT_TRUE(becomes_true([&] { return microphone->open_streams == 0 && microphone.use_count() == 1; }));
    }

    TEST_F(RecorderTest, HandsBackWhatItHeardBeforeTheDeviceFailed)
    {
        auto const recorder = *open();
        ASSERT_TRUE(recorder->start_recording(std::make_unique<KeepingSink>()));
        hear(500);
        microphone->fail(error_of(AudioFailure::DeviceInvalidated));
        EXPECT_TRUE(becomes_true([&] { return recorder->is_failed(); }));
        // The recorder gives the stream up by itself, before anyone calls stop or close.
        EXPECT_TRUE(becomes_true([&] { return microphone->open_streams == 0; }));

        // A stop after a device failure still succeeds: the failure travels inside the result,
        // next to the sink with the sound.
        auto const stopped = recorder->stop_recording();
        ASSERT_TRUE(stopped);
        ASSERT_TRUE(stopped->failure);
        EXPECT_EQ(stopped->failure->kind, RecorderErrorKind::DeviceLost);
        // A pattern, because the time into the stream differs from run to run.
        EXPECT_THAT(recorder_error_message(*stopped->failure),
            testing::MatchesRegex(R"(Mic \(Fake\) was disconnected [0-9.]+ s into the stream: .*0x88890004\))"));
        EXPECT_GE(samples_of(*stopped).size(), 500);

        auto refused = recorder->start_recording(std::make_unique<KeepingSink>());
        ASSERT_FALSE(refused);
        // Later starts are refused with the very failure that ended the device, not with a general
        // one.
        EXPECT_EQ(refused.error().error, stopped->failure);
        EXPECT_TRUE(refused.error().sink) << "with the sink comes the detector in it";
    }

    TEST_F(RecorderTest, StopsThoughTheDeviceWentQuiet)
    {
        // The microphone's next callback is what answers a stop. When none comes, this limit ends
        // the wait, and the stop reports Stalled but still hands back the sound.
        timeouts.callback_drain = 20ms;
        auto const recorder = *open();
        ASSERT_TRUE(recorder->start_recording(std::make_unique<KeepingSink>()));
        hear(500);
        // Set after 500 samples have been made, so this is a device that falls silent and not one
        // that never spoke.
        microphone->quiet = true;
        auto const stopped = recorder->stop_recording();
        ASSERT_TRUE(stopped);
        ASSERT_TRUE(stopped->failure);
        EXPECT_EQ(stopped->failure->kind, RecorderErrorKind::Stalled);
        EXPECT_GE(samples_of(*stopped).size(), 500);
    }

    TEST_F(RecorderTest, NoticesADeviceThatNeverDelivers)
    {
        // The recorder has to notice the silence on its own, with no recording running. Both
        // limits are shortened so that the failure shows soon.
        timeouts.first_audio = 20ms;
        timeouts.poll_period = 1ms;
        microphone->quiet = true;
        auto const recorder = *open();
        EXPECT_TRUE(becomes_true([&] { return recorder->is_failed(); }));
        auto const refused = recorder->start_recording(std::make_unique<KeepingSink>());
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error().error.kind, RecorderErrorKind::NoAudio);
    }

    TEST_F(RecorderTest, LetsGoOfASinkThatHangs)
    {
        // Two waits run into the hanging sink: the stop, and later the end of the recorder.
        timeouts.stop_reply = 20ms;
        timeouts.delivery_exit = 20ms;
        std::promise<void> sink_returns;
        auto recorder = *open();
        auto sink = std::make_unique<KeepingSink>();
        sink->on_each_chunk = [returns = sink_returns.get_future().share()] { returns.wait(); };
        ASSERT_TRUE(recorder->start_recording(std::move(sink)));
        // 100 samples make two chunks of 50, and the first one is enough to block the sink.
        hear(100);
        auto const stopped = recorder->stop_recording();
        // The sink is still busy, so it cannot be handed back and the stop has to fail as a whole.
        ASSERT_FALSE(stopped);
        EXPECT_EQ(stopped.error().kind, RecorderErrorKind::SinkStalled);
        EXPECT_EQ(stopped.error().detail, "stop did not complete within 0.0 s");
        EXPECT_TRUE(becomes_true([&] { return recorder->is_failed(); }));
        // Must return although the sink still hangs, and must close the microphone's stream all
        // the same.
        recorder.reset();
        EXPECT_EQ(microphone->open_streams, 0);
        sink_returns.set_value();
        // Once the sink returns, whatever was left behind ends by itself and drops its share of
        // the microphone.
        EXPECT_TRUE(becomes_true([&] { return microphone.use_count() == 1; }));
    }

    TEST_F(RecorderTest, EndsOnlyTheRecordingWhoseSinkThrows)
    {
        auto const recorder = *open();
        auto sink = std::make_unique<KeepingSink>();
        // The third chunk is stored before the throw, so 3 chunks of 50 frames give the 150
        // samples expected below. hear(1'000) lets many more chunks arrive, which shows that the
        // sink is not called again.
        sink->on_each_chunk = [calls = 0]() mutable {
            if (++calls == 3)
                throw std::runtime_error { "no more room" };
        };
        ASSERT_TRUE(recorder->start_recording(std::move(sink)));
        hear(1'000);
        auto stopped = recorder->stop_recording();
        ASSERT_TRUE(stopped);
        EXPECT_EQ(stopped->failure, (Error { .kind = RecorderErrorKind::SinkPanicked, .detail = "no more room" }));
        EXPECT_EQ(samples_of(*stopped).size(), 150);

        // The same recorder must take a new recording after this, since the fault lay with the
        // sink and not with the device.
        ASSERT_TRUE(recorder->start_recording(std::make_unique<KeepingSink>()));
        stopped = recorder->stop_recording();
        ASSERT_TRUE(stopped);
        EXPECT_FALSE(stopped->failure);
    }

    TEST_F(RecorderTest, SurvivesCallsFromInsideItsSink)
    {
        auto const recorder = *open();
        std::promise<RecorderErrorKind> refusal;
        std::promise<bool> closed;
        auto sink = std::make_unique<KeepingSink>();
        sink->on_each_chunk = [&, calls = 0]() mutable {
            // A stop would wait for the delivery that is making this very call, so it is refused
            // with StopFromSink. The counter matters because a promise can be kept just once:
            // later chunks must not touch either of them.
            if (++calls == 1)
                refusal.set_value(recorder->stop_recording().error().kind);
            // Unlike a stop, a close from inside the sink is allowed and must return to it.
            if (calls == 2)
                closed.set_value(recorder->close_recorder().has_value());
        };
        ASSERT_TRUE(recorder->start_recording(std::move(sink)));
        EXPECT_EQ(refusal.get_future().get(), RecorderErrorKind::StopFromSink);
        EXPECT_TRUE(closed.get_future().get());
    }

    TEST_F(RecorderTest, AllowsOneRecordingAtATime)
    {
        auto const recorder = *open();
        EXPECT_EQ(recorder->stop_recording().error().kind, RecorderErrorKind::NotRecording);
        ASSERT_TRUE(recorder->start_recording(std::make_unique<KeepingSink>()));
        auto const second = recorder->start_recording(std::make_unique<KeepingSink>());
        ASSERT_FALSE(second);
        // "a recording is already active" has 29 characters; what follows it in the message is
        // left unchecked.
        EXPECT_EQ(recorder_error_message(second.error().error).substr(0, 29), "a recording is already active");
        EXPECT_TRUE(second.error().sink);
        // The refused second start has not disturbed the first recording.
        EXPECT_TRUE(recorder->stop_recording());
    }

    // Users stop, unplug the microphone and quit whenever it pleases them.
    TEST_F(RecorderTest, EndsWellAtAnyMoment)
    {
        // The disturbance comes after 0 to 3.9 ms and the stop after about 2 ms, so it falls
        // before, near and after the stop. Odd moments fail the device and even ones close the
        // recorder.
        for (int moment = 0; moment < 40; ++moment) {
            auto const recorder = *open();
            ASSERT_TRUE(recorder->start_recording(std::make_unique<KeepingSink>()));
            // Declared after recorder and therefore destroyed before it, as its function uses the
            // recorder by reference.
            auto const unplug = start_thread("unplug", [&](std::stop_token) {
                std::this_thread::sleep_for(moment * 100us);
                if (moment % 2)
                    microphone->fail({ RecorderErrorKind::Backend });
                else
                    (void)recorder->close_recorder();
            });
            std::this_thread::sleep_for(2ms);
            auto const stopped = recorder->stop_recording();
            // Either outcome is fine, depending on who came first: a stop that succeeds must
            // return the sink, and one that fails must do so with Processing.
            if (stopped)
                EXPECT_TRUE(stopped->sink);
            else
                EXPECT_EQ(stopped.error().kind, RecorderErrorKind::Processing) << "closed before the stop";
        }
        EXPECT_EQ(microphone->open_streams, 0);
    }
}
}
