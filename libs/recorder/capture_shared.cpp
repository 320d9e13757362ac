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

Error classify_stream_error(CaptureBackend& backend, CaptureShared const& shared, CaptureBackendError report)
{
    auto const kind = [&] {
        switch (report.error_class) {
        case BackendErrorClass::StreamInvalidated:
        case BackendErrorClass::DeviceChanged:
            return RecorderErrorKind::StreamInvalidated;
        case BackendErrorClass::PermissionDenied:
            return RecorderErrorKind::PermissionDenied;
        case BackendErrorClass::DeviceUnavailable: {
            // A device also vanishes when the user takes the microphone away from programs.
            auto const denied
                = !backend.requires_consent_check() && backend.microphone_consent() == MicrophoneConsent::Denied;
            return denied ? RecorderErrorKind::PermissionDenied : RecorderErrorKind::DeviceLost;
        }
        case BackendErrorClass::DeviceBusy:
        case BackendErrorClass::UnsupportedFormat:
        case BackendErrorClass::Xrun:
        case BackendErrorClass::RealtimeDenied:
        case BackendErrorClass::Other:
            return RecorderErrorKind::Backend;
        }
        std::unreachable();
    }();
    auto error = recorder_error_with_context(shared, kind, std::move(report.message));
    return kind == RecorderErrorKind::PermissionDenied ? with_microphone_privacy_hint(std::move(error)) : error;
}

Error record_failure(CaptureShared& shared, Error error)
{
    if (shared.failure.set(std::move(error)))
        (void)shared.device_control.send({ DeviceControl::FailureRecorded {} }); // No device thread: nothing to wake.
    return *shared.failure.get();
}

}
