#include "libs/recorder/capture_shared.h"

namespace sorvek::recorder {

Error recorder_error_with_context(
    CaptureShared const& shared, RecorderErrorKind kind, std::optional<std::string> detail)
{
    Error error { .kind = kind, .detail = std::move(detail) };
    if (auto const* const device = shared.opened_device.get())
        error.device = *device;
    if (auto const* const start = shared.stream_start.get())
        error.elapsed = std::max(Clock::now() - *start, Clock::duration {});
    return error;
}

Error classify_stream_error(CaptureBackend& backend, CaptureShared const& shared, Error report)
{
    auto kind = report.kind;
    if (kind == RecorderErrorKind::DeviceBusy) {
        kind = RecorderErrorKind::Backend;
    } else if (kind == RecorderErrorKind::DeviceUnavailable) {
        // A device also vanishes when the user takes the microphone away from programs.
        auto const denied
            = !backend.requires_consent_check() && backend.microphone_consent() == MicrophoneConsent::Denied;
        kind = denied ? RecorderErrorKind::PermissionDenied : RecorderErrorKind::DeviceLost;
    }
    auto error = recorder_error_with_context(shared, kind, std::move(report.detail));
    error.failure = report.failure;
    return error;
}

Error record_failure(CaptureShared& shared, Error error)
{
    if (shared.failure.set(std::move(error)))
        (void)shared.device_control.send({ DeviceControl::FailureRecorded {} }); // No device thread: nothing to wake.
    return *shared.failure.get();
}

}
