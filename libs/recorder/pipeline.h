#pragma once
#include "libs/recorder/delivery.h"

namespace sorvek::recorder {

// What was opened, and in which form it delivers.
struct CaptureDescription {
    InputDevice device;
    std::uint32_t device_rate;
    std::uint16_t device_channels;
    std::uint32_t sample_rate; // of the chunks, like what follows
    std::size_t channels;
    std::size_t frames_per_chunk;
};

// A running stream whose audio goes into a ring.
struct CapturePipeline {
    std::unique_ptr<CaptureStreamHandle> stream; // for the device thread
    CaptureDescription description;              // for the recorder
    DeliveryHalf delivery;                       // for the delivery thread
};

// Opens the device that the options name and starts its stream. Blocks for as long as the platform does. After a
// failure nothing runs.
Result<CapturePipeline> open_capture_pipeline(
    CaptureBackend&, RecorderOptions const&, std::shared_ptr<CaptureShared> const&, RecorderTimeouts const&);

}
