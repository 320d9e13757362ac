#include "libs/recorder/backend.h"

#include "libs/platform/fake/audio.h"

#include <gtest/gtest.h>

namespace sorvek::recorder {
namespace {
    using enum BackendErrorClass;

    TEST(CaptureBackend, ListsAndFindsMicrophones)
    {
        FakeAudio audio;
        audio.microphones = {
            { .id = "usb.1", .name = "Headset", .sample_rate = 48'000, .channels = 1 },
            { .id = "usb.2", .name = "Headset", .sample_rate = 44'100, .channels = 2, .is_default = true },
        };
        auto const microphones = make_capture_backend(audio);
        InputDevice const first { "pulse:usb.1", "Headset", 0, "PulseAudio", false, true, 1, false };
        InputDevice const second { "pulse:usb.2", "Headset", 1, "PulseAudio", true, true, 2, false };
        EXPECT_EQ(microphones->list_input_devices(), (std::vector { first, second }));
        EXPECT_EQ((*microphones->open_input_device("pulse:usb.1"))->device(), first);
        auto const opened = microphones->open_input_device({});
        EXPECT_EQ((*opened)->device(), second);
        EXPECT_EQ((*opened)->stream_format(), (CaptureStreamFormat { 44'100, 2, CaptureSampleFormat::F32 }));

        auto const error = [&](std::optional<std::string> id) { return microphones->open_input_device(id).error(); };
        EXPECT_EQ(
            error("pulse:USB.1"), (CaptureBackendError { "No input device with ID pulse:USB.1", DeviceUnavailable }));
        CaptureBackendError const none { "No input device found", DeviceUnavailable };
        audio.microphones.pop_back();
        EXPECT_EQ(error({}), none);
        audio.failure = AudioFailure::ServiceNotRunning;
        EXPECT_EQ(error({}), none);
        EXPECT_EQ(error("pulse:usb.1"),
            (CaptureBackendError { "Failed to enumerate audio endpoints: the sound server is not running "
                                   "(AUDCLNT_E_SERVICE_NOT_RUNNING, 0x88890010)",
                StreamInvalidated }));
    }

    TEST(CaptureBackend, ExplainsFailures)
    {
        struct Case {
            AudioFailure failure;
            BackendErrorClass error_class;
            std::string message;
        };
        for (auto const& c : {
                 Case { AudioFailure::DeviceInvalidated, DeviceUnavailable,
                     "the device was removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)" },
                 Case { AudioFailure::ResourcesInvalidated, StreamInvalidated,
                     "the stream's resources were invalidated (AUDCLNT_E_RESOURCES_INVALIDATED, 0x88890026)" },
                 Case { AudioFailure::NotFound, StreamInvalidated,
                     "the audio endpoint is gone (the sound server restarted?) (ERROR_NOT_FOUND, 0x80070490)" },
                 Case { AudioFailure::DeviceInUse, DeviceBusy,
                     "another application has exclusive use of the device (AUDCLNT_E_DEVICE_IN_USE, 0x8889000A)" },
                 Case { AudioFailure::AccessDenied, PermissionDenied, "Access is denied. (os error -2147024891)" },
                 Case { AudioFailure::UnsupportedFormat, UnsupportedFormat,
                     "The device does not support this format. (os error -2004287480)" },
                 Case { AudioFailure::TimedOut, Other, "No answer came from the sound server. (os error -2147023436)" },
             }) {
            FakeAudio audio;
            audio.microphones = { { .id = "mic", .is_default = true } };
            auto const start = [&](ErrorCallback on_error) {
                auto const opened = make_capture_backend(audio)->open_input_device({});
                return (*opened)->start_capture_stream([](auto) {}, std::move(on_error));
            };
            std::optional<CaptureBackendError> reported;
            auto const stream = start([&](CaptureBackendError error) { reported = std::move(error); });
            audio.recording.on_failure(c.failure);
            EXPECT_EQ(reported, (CaptureBackendError { c.message, c.error_class }));

            auto const opened = make_capture_backend(audio)->open_input_device({});
            audio.failure = c.failure;
            EXPECT_EQ((*opened)->start_capture_stream([](auto) {}, [](auto) {}).error(),
                (CaptureBackendError { "Failed to build input stream: " + c.message, c.error_class }));
        }
    }
}
}
