#pragma once
#include "libs/recorder/pipeline.h"

namespace sorvek::recorder {

// What comes out of opening a device.
using OpenResult = Result<std::pair<CaptureDescription, DeliveryHalf>>;

// The body of the device thread: opens the device, keeps its stream for as long as the recorder lives, and watches it.
// After a failure the stream is released at once and the thread waits for Stop.
struct DeviceThread {
    Sender<std::monostate> done; // Never used to send: closes once the stream is released and the thread ends.
    std::shared_ptr<CaptureBackend> backend;
    RecorderOptions options;
    RecorderTimeouts timeouts;
    std::shared_ptr<CaptureShared> shared;
    Receiver<DeviceControl> control;
    FailureHandler on_failure;
    std::unique_ptr<CaptureStreamHandle> stream {};

    // Sends the result at most once. Whoever closes the receiver before leaves the stream to this thread.
    void run(Sender<OpenResult>);

private:
    void watch();
    bool obey(DeviceControl);
    void check(class Watchdog&);
    void announce_failure();
    void release_stream();
};

}
