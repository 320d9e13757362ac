/*
 * Plays the part of the sound system for the recorder tests. Opening yields a device object,
 * starting that yields a stream, and a running stream has a thread that calls the data and error
 * callbacks about once a millisecond. Tests steer it through the public fields and watch its
 * counters. The objects it hands out share ownership of it, so it must live in a shared_ptr, and a
 * use count back at 1 shows that they are gone.
 */
#pragma once
#include "libs/base/thread.h"
#include "libs/recorder/records.h"

#include <atomic>
#include <thread>

namespace sorvek::recorder {

// A microphone that hears a ramp: sample n has the value n. Its buffers have odd sizes and come once a millisecond.
class FakeMicrophone : public CaptureBackend, public std::enable_shared_from_this<FakeMicrophone> {
public:
    AudioFormat format { 16'000, 1 };
    InputDevice device { .id = "fake:1", .name = "Mic", .backend = "Fake", .is_default = true, .id_is_stable = true };
    MicrophoneConsent consent = MicrophoneConsent::Allowed;
    // Runs first thing in open_input_device, on the caller's thread, so a function that blocks
    // here makes the opening hang.
    std::function<void()> while_opening = [] {};
    std::atomic<bool> quiet = false; // no callbacks, and no error
    // Counts samples, not frames: with two channels it rises by two for each frame. A new stream
    // does not reset it, so the ramp goes on across streams.
    std::atomic<std::uint32_t> heard = 0;
    std::atomic<int> open_streams = 0;
    std::atomic<int> streams_opened = 0;

    // Makes the running stream report an error.
    void fail(Error error)
    {
        // The error is stored before the flag is raised, because the stream's thread reads it as
        // soon as it has taken the flag.
        m_error = std::move(error);
        m_failing = true;
    }

    Result<std::vector<InputDevice>> list_input_devices() override { return std::vector { device }; }
    std::optional<std::string> default_input_id() override { return device.id; }
    Result<std::unique_ptr<OpenedCaptureDevice>> open_input_device(std::optional<std::string> id) override
    {
        while_opening();
        if (id && *id != device.id)
            return refuse(RecorderErrorKind::DeviceUnavailable, "No input device with ID " + *id);
        return std::make_unique<Opened>(shared_from_this());
    }
    MicrophoneConsent microphone_consent() override { return consent; }
    bool requires_consent_check() override { return false; }

private:
    struct Stream : CaptureStreamHandle {
        Stream(std::shared_ptr<FakeMicrophone> microphone, DataCallback on_data, ErrorCallback on_error)
            : m_microphone(std::move(microphone))
        {
            ++m_microphone->open_streams;
            ++m_microphone->streams_opened;
            // A failure left from an earlier stream must not hit this one. For the same reason
            // fail() has an effect only when called after the stream has started.
            m_microphone->m_failing = false;
            m_thread = *start_thread("fake-microphone",
                [microphone = m_microphone, on_data = std::move(on_data), on_error = std::move(on_error)](
                    std::stop_token stop) mutable { microphone->play(stop, on_data, on_error); });
        }
        ~Stream() override
        {
            // The thread is let go before the count falls, so a test that sees no open streams
            // knows that this step is done.
            m_thread = {};
            --m_microphone->open_streams;
        }
        void set_active(bool) override { }

        std::shared_ptr<FakeMicrophone> m_microphone;
        Thread m_thread;
    };
    struct Opened : OpenedCaptureDevice {
        explicit Opened(std::shared_ptr<FakeMicrophone> microphone)
            : m_microphone(std::move(microphone))
        {
        }
        InputDevice const& device() const override { return m_microphone->device; }
        AudioFormat stream_format() const override { return m_microphone->format; }
        Result<std::unique_ptr<CaptureStreamHandle>> start_capture_stream(
            DataCallback on_data, ErrorCallback on_error) override
        {
            return std::make_unique<Stream>(m_microphone, std::move(on_data), std::move(on_error));
        }
        std::shared_ptr<FakeMicrophone> m_microphone;
    };

    void play(std::stop_token stop, DataCallback& on_data, ErrorCallback& on_error)
    {
        std::vector<float> buffer;
        // The sizes in frames run 1, 7, 49, 52, 73, 26 and so on. As 97 is prime and does not
        // divide 7, the size never becomes 0 and stays within 1 to 96.
        for (std::size_t size = 1; !stop.stop_requested(); size = size * 7 % 97) {
            // Taking the flag with exchange reports one failure once. This comes before the check
            // of quiet, so a quiet microphone can still fail.
            if (m_failing.exchange(false))
                on_error(m_error);
            if (!quiet) {
                buffer.clear();
                // heard rises while the buffer is filled, before on_data sees it, so a test may
                // count samples that are still on their way.
                while (buffer.size() < size * format.channels)
                    buffer.push_back(static_cast<float>(heard++));
                on_data(buffer);
            }
            std::this_thread::sleep_for(std::chrono::milliseconds { 1 });
        }
    }

    Error m_error {};
    std::atomic<bool> m_failing = false;
};

}
