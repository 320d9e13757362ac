/*
 * Checks the path of sound from device buffers to finished chunks, one piece at a time and without
 * a recorder. CaptureWriter picks channels and puts frames into an AudioRing, the ring carries
 * samples from a writing to a reading thread, and CaptureResampler converts the rate and cuts
 * chunks of fixed length. Counters and the stop handshake live in the CaptureShared that the
 * writer is given.
 */
#include "libs/base/thread.h"
#include "libs/recorder/capture_resampler.h"
#include "libs/recorder/ring.h"

#include <cmath>
#include <numeric>

#include <gmock/gmock.h>

namespace sorvek::recorder {
namespace {
    using testing::ElementsAre;

    std::vector<float> take_all(AudioRing& ring)
    {
        std::vector<float> samples;
        // The function appends, so the result is right even if the ring passes its content in
        // several runs.
        ring.read(ring.readable(), [&](auto run) { samples.insert(samples.end(), run.begin(), run.end()); });
        return samples;
    }

    struct Transport : testing::Test {
        // One object for the whole test, so its counters add up over several pushes, although push
        // makes a new ring each time.
        std::shared_ptr<CaptureShared> shared = std::make_shared<CaptureShared>(make_channel<DeviceControl>().first);

        // What comes out of a ring of `capacity` slots for one buffer of the device.
        std::vector<float> push(std::vector<float> const& samples, ChannelSelection selection, std::uint16_t channels,
            std::size_t capacity = 100)
        {
            auto const ring = std::make_shared<AudioRing>(capacity);
            CaptureWriter { ring, shared, selection, channels }.push_capture_frames(samples);
            return take_all(*ring);
        }
    };

    TEST_F(Transport, KeepsTheChosenChannels)
    {
        // Two channels make this two frames, and the lone 9 is dropped. Mixing averages: (0.5 -
        // 0.5) / 2 is 0 and (1 + 0) / 2 is 0.5.
        std::vector<float> const two_frames_and_a_half { 0.5F, -0.5F, 1, 0, 9 };
        auto const keep = [&](ChannelSelection selection) { return push(two_frames_and_a_half, selection, 2); };
        EXPECT_THAT(keep(ChannelSelection::all()), ElementsAre(0.5F, -0.5F, 1, 0));
        EXPECT_THAT(keep(ChannelSelection::mix()), ElementsAre(0, 0.5F));
        EXPECT_THAT(keep(ChannelSelection::single(1)), ElementsAre(-0.5F, 0));
        EXPECT_EQ(shared->callbacks, 3);
    }

    TEST_F(Transport, DropsTheNewestFramesOfAFullRing)
    {
        std::vector<float> samples(12);
        std::iota(samples.begin(), samples.end(), 0.0F);
        // 12 samples are 6 frames, and 8 slots hold 4 of them. The drop is counted in frames, so
        // it is 2 and not 4.
        auto const kept = push(samples, ChannelSelection::all(), 2, 8);
        EXPECT_THAT(kept, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
        EXPECT_EQ(shared->dropped_frames, 2);
    }

    TEST_F(Transport, AnswersAStopAfterItsLastFrames)
    {
        auto const ring = std::make_shared<AudioRing>(100);
        CaptureWriter writer { ring, shared, ChannelSelection::mix(), 1 };
        std::array const samples { 1.0F, 2.0F };
        // Set before the push: the buffer that meets the request is still written in full, and the
        // answer follows it.
        shared->stop_requested = true;
        writer.push_capture_frames(samples);
        EXPECT_TRUE(shared->stop_acknowledged);
        // This buffer counts as a callback but leaves no samples and does not count as dropped,
        // because the recording is already over.
        writer.push_capture_frames(samples);
        EXPECT_THAT(take_all(*ring), ElementsAre(1, 2)) << "nothing after the answer";
        EXPECT_EQ(shared->callbacks, 2);
        EXPECT_EQ(shared->dropped_frames, 0);
    }

    TEST(AudioRing, CarriesSamplesBetweenThreads)
    {
        constexpr std::size_t total = 200'000;
        AudioRing ring { 1'000 };
        auto const writer = start_thread("writer", [&](std::stop_token) {
            for (std::size_t written = 0; written < total;) {
                // The amount varies from 1 to 313, so writes meet the end of the ring at changing
                // places. It is 0 while the ring is full, and the loop then tries again. The
                // 200'000 samples go round the 1'000 slots 200 times.
                auto const count = std::min({ ring.writable(), 1 + written % 313, total - written });
                ring.write(count, [&](auto run) {
                    for (auto& slot : run)
                        slot = static_cast<float>(written++);
                });
            }
        });
        std::size_t read = 0;
        while (read < total)
            ring.read(ring.readable(), [&](auto run) {
                for (auto const sample : run)
                    ASSERT_EQ(sample, static_cast<float>(read++));
            });
    }

    TEST(CaptureResampler, CutsRecordingsIntoChunks)
    {
        struct Case {
            std::uint32_t device_rate;
            std::size_t fed;
            std::vector<std::size_t> chunks; // frames of each
        };
        // The output has 16'000 Hz, and a part of a frame is dropped: 1'000 frames at 48'000 Hz
        // give 333, cut into 160, 160 and 13. 480 at 47'999 Hz give slightly over 160, which must
        // not start a second chunk, and 2 at 48'000 Hz give none.
        for (auto const& c : {
                 Case { 16'000, 1'000, { 160, 160, 160, 160, 160, 160, 40 } },
                 Case { 48'000, 1'000, { 160, 160, 13 } },
                 Case { 47'999, 480, { 160 } },
                 Case { 48'000, 2, {} },
                 Case { 48'000, 0, {} },
             }) {
            CaptureResampler resampler { 1, c.device_rate, 16'000, 160 };
            std::vector<std::size_t> chunks;
            auto const push = [&](std::span<float const> samples, std::size_t frames) {
                chunks.push_back(frames);
                // The span has full length even for the last, shorter chunk; frames tells how much
                // of it is sound, and the rest must be zeros.
                ASSERT_EQ(samples.size(), 160);
                EXPECT_TRUE(std::ranges::all_of(samples.subspan(frames), [](float pad) { return pad == 0; }));
            };
            std::vector<float> const sound(c.fed, 0.5F);
            // The second round must give the same chunks, which shows that reset leaves nothing of
            // the first recording behind.
            for (int recording = 0; recording < 2; ++recording) {
                chunks.clear();
                resampler.reset();
                resampler.feed(sound, push);
                resampler.flush(push);
                EXPECT_EQ(chunks, c.chunks) << c.fed << " at " << c.device_rate;
            }
        }
    }
}
}
