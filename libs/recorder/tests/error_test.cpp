#include "libs/recorder/capture_shared.h"
#include "libs/recorder/tests/fake_microphone.h"

#include <map>

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace sorvek::recorder {
namespace {
    using namespace std::chrono_literals;
    using enum RecorderErrorKind;

    TEST(RecorderError, Message)
    {
        InputDevice const headset { .name = "Headset", .backend = "PulseAudio" };
        struct Case {
            Error error;
            std::string message;
        };
        for (auto const& c : {
                 Case { { DeviceLost }, "the input device disconnected" },
                 Case { { DeviceLost, headset, 12'340ms, "it was removed" },
                     "Headset (PulseAudio) disconnected 12.3 s into the stream: it was removed" },
                 Case { { Backend, headset }, "Headset (PulseAudio) reported an error" },
                 Case { { NotRecording, headset, 40ms }, "there is no recording to stop 0.0 s into the stream" },
             })
            EXPECT_EQ(recorder_error_message(c.error), c.message);
    }

    TEST(RecorderError, FromTheBackend)
    {
        // The same report means one thing when a device is opened and another while its stream runs.
        struct Case {
            BackendErrorClass error_class;
            RecorderErrorKind opening, running;
        };
        auto const microphone = std::make_shared<FakeMicrophone>();
        CaptureShared const shared { make_channel<DeviceControl>().first };
        auto const hint = *with_microphone_privacy_hint({ PermissionDenied }).detail;
        for (auto const& c : {
                 Case { BackendErrorClass::DeviceUnavailable, DeviceUnavailable, DeviceLost },
                 Case { BackendErrorClass::DeviceBusy, DeviceBusy, Backend },
                 Case { BackendErrorClass::PermissionDenied, PermissionDenied, PermissionDenied },
                 Case { BackendErrorClass::UnsupportedFormat, Backend, Backend },
                 Case { BackendErrorClass::StreamInvalidated, Backend, StreamInvalidated },
                 Case { BackendErrorClass::DeviceChanged, Backend, StreamInvalidated },
                 Case { BackendErrorClass::Other, Backend, Backend },
             }) {
            CaptureBackendError const report { "why", c.error_class };
            auto const detail = c.opening == PermissionDenied ? hint + ": why" : "why";
            EXPECT_EQ(recorder_error_from_backend(report, {}), (Error { .kind = c.opening, .detail = detail }));
            EXPECT_EQ(
                classify_stream_error(*microphone, shared, report), (Error { .kind = c.running, .detail = detail }));
        }
        microphone->consent = MicrophoneConsent::Denied;
        EXPECT_EQ(classify_stream_error(*microphone, shared, { "gone", BackendErrorClass::DeviceUnavailable }),
            (Error { .kind = PermissionDenied, .detail = hint + ": gone" }))
            << "a device also vanishes when the user takes it away from programs";
    }

    TEST(RecorderError, KeepsTheFirstFailureAndTellsItOnce)
    {
        auto [control, receiver] = make_channel<DeviceControl>();
        CaptureShared shared { std::move(control) };
        EXPECT_EQ(record_failure(shared, { NoAudio }).kind, NoAudio);
        EXPECT_EQ(record_failure(shared, { DeviceLost }).kind, NoAudio);
        EXPECT_TRUE(receiver.try_receive());
        EXPECT_FALSE(receiver.try_receive());
    }

    TEST(MicrophoneConsent, NeedsAllThreeSwitches)
    {
        struct Case {
            std::optional<std::string> machine, user, desktop_programs;
            MicrophoneConsent consent;
        };
        for (auto const& c : {
                 Case { "Allow", "Allow", "Allow", MicrophoneConsent::Allowed },
                 Case { "Deny", "Allow", "Allow", MicrophoneConsent::Denied },
                 Case { {}, "Deny", "Allow", MicrophoneConsent::Denied },
                 Case { "Allow", "Allow", {}, MicrophoneConsent::Undetermined },
                 Case { "Allow", "deny", "Allow", MicrophoneConsent::Undetermined },
             }) {
            std::string const store
                = R"(Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)";
            std::map<std::string, std::optional<std::string>> const values {
                { "HKEY_LOCAL_MACHINE|" + store + "|Value", c.machine },
                { "HKEY_CURRENT_USER|" + store + "|Value", c.user },
                { "HKEY_CURRENT_USER|" + store + R"(\NonPackaged|Value)", c.desktop_programs },
            };
            EXPECT_EQ(microphone_consent([&](auto root, auto key, auto name) {
                return values.at(fmt::format("{}|{}|{}", root, key, name));
            }),
                c.consent);
        }
    }
}
}
