#pragma once
#include "libs/base/channel.h"
#include "libs/base/thread.h"
#include "libs/recorder/device.h"
#include "libs/recorder/records.h"

namespace sorvek::recorder {

// Both run on the stream's own thread. It goes on after an Xrun, which came before the samples that follow, and after
// news of the default device. Any other error is its last.
struct InputHandlers {
    DataCallback on_data;
    ErrorCallback on_error;
};

struct StreamParams {
    AudioFormat format {};                         // as default_input_config gives it
    std::optional<std::uint32_t> buffer_frames {}; // Empty: as the system likes.
};

// Records from one device on a thread of its own.
//
//     auto stream = build_input_stream(device, { .format = format }, handlers);
//     if (stream) (*stream)->play();
//
// Any thread may call. A stream that follows the default device stays with the endpoint it was built for, and hears
// through on_error that another is the default now.
class InputStream {
public:
    // Once this returns, no handler runs or will run, and both are gone: unless a handler itself ends the stream.
    ~InputStream();

    // These don't wait: a device that refuses tells it through on_error. They fail once the thread has ended.
    Result<> play();
    Result<> pause();

private:
    struct CaptureThread;
    enum class Signal { Play, Pause, Terminate, PacketsReady, DefaultChanged };

    friend Result<std::unique_ptr<InputStream>> build_input_stream(Device&, StreamParams const&, InputHandlers&);
    InputStream() = default;
    Result<> push(Signal);

    std::optional<Sender<Signal>> m_signals;
    Thread m_thread;
    Registration m_default_watch;
};

// The stream stands still until it is played. Blocks until the system has answered. While the handlers stay with the
// caller, as they do when the device refuses, another try may use them.
Result<std::unique_ptr<InputStream>> build_input_stream(Device&, StreamParams const&, InputHandlers&);

}
