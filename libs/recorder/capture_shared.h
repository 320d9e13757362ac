#pragma once
#include "libs/base/channel.h"
#include "libs/recorder/records.h"

#include <atomic>
#include <mutex>

namespace sorvek::recorder {

// A value that is set once and from then on read without a lock.
template<typename T>
class SetOnce {
public:
    // False if it was set before; that value stays.
    bool set(T value)
    {
        std::lock_guard const lock { m_mutex };
        if (m_is_set)
            return false;
        m_value = std::move(value);
        m_is_set = true;
        return true;
    }
    T const* get() const { return m_is_set ? &*m_value : nullptr; }

private:
    std::mutex m_mutex;
    std::atomic<bool> m_is_set = false;
    std::optional<T> m_value;
};

// What the threads of one open capture share. The last of them to go releases it.
struct CaptureShared {
    explicit CaptureShared(Sender<DeviceControl> to_device_thread)
        : device_control(std::move(to_device_thread))
    {
    }

    Sender<DeviceControl> device_control;
    SetOnce<Error> failure; // Set with record_failure alone.
    SetOnce<InputDevice> opened_device;
    SetOnce<Clock::time_point> stream_start;

    std::atomic<std::uint64_t> callbacks = 0;         // with at least one whole frame
    std::atomic<std::uint64_t> dropped_frames = 0;    // since the delivery thread last took the count
    std::atomic<std::uint64_t> xruns = 0;             // likewise
    std::atomic<std::uint64_t> delivery_progress = 0; // grows while the delivery thread is not stuck in a sink

    // The end of a recording: the delivery thread asks, and the next audio callback answers once its frames are in
    // the ring. With both set, callbacks write nothing.
    std::atomic<bool> stop_requested = false;
    std::atomic<bool> stop_acknowledged = false;
    std::atomic<bool> stream_released = false; // No callback runs or will run.

    std::atomic<Clock::time_point> recording_since = Clock::never; // never: no recording
    std::atomic<Clock::time_point> watchdog_tick = Clock::now();   // the device thread's last look
};

// A failure of the open device, with how far into its stream it is now.
Error recorder_error_with_context(CaptureShared const&, RecorderErrorKind, std::optional<std::string> detail = {});

// What a failure that the platform reported for a running stream means for the recorder.
Error classify_stream_error(CaptureBackend&, CaptureShared const&, Error);

// Keeps the capture's first failure and wakes the device thread for it. Gives back the failure that is kept. Any
// thread.
Error record_failure(CaptureShared&, Error);

}
