/*
 * Pins down how recorder errors are worded, how reports of the sound system become error kinds,
 * which of two failures is kept, and how three stored settings combine into one microphone
 * consent. Most of it runs tables of cases, so a new error or setting usually means a new row. No
 * real device or registry is touched: FakeMicrophone supplies the consent that
 * classify_stream_error asks for, and a lambda over a map answers the registry lookups.
 */
#include "libs/recorder/capture_shared.h"
#include "libs/recorder/tests/fake_microphone.h"

#include <map>

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace sorvek::recorder {
namespace {
    using namespace std::chrono_literals;
    using enum RecorderErrorKind;

    TEST(RecorderError, SaysToUsersWhatTheyCanDoSomethingAbout)
    {
        // Log texts show name and backend together, as in "Headset (PulseAudio)", while the texts
        // for users show the name alone.
        InputDevice const headset { .name = "Headset", .backend = "PulseAudio" };
        auto const denied = "microphone access is denied for desktop apps (Settings > Privacy > Microphone must be on)";
        // The two texts are compared whole, so a change of wording in the messages has to be made
        // here too.
        struct Case {
            Error error;
            std::string for_logs, for_user;
        };
        for (auto const& c :
            {
                // The unnamed fields are kind, device, time into the stream, detail and failure.
                // 12'340 ms is printed with one decimal, hence 12.3 s, and 40 ms in the last row
                // becomes 0.0 s. Users get neither the time nor the numeric code.
                Case { { DeviceLost, headset, 12'340ms, {}, AudioFailure::DeviceInvalidated },
                    "Headset (PulseAudio) was disconnected 12.3 s into the stream: the device was removed or disabled "
                    "(AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)",
                    "Headset was disconnected" },
                Case { { DeviceBusy, {}, {}, "Failed to build input stream" },
                    "the input device is in use by another application: Failed to build input stream",
                    "The input device is in use by another application" },
                Case { { Backend, headset, {}, "Failed to build input stream", AudioFailure::TimedOut },
                    "Headset (PulseAudio) reported an error: Failed to build input stream: no answer came from the "
                    "sound server (0x800705B4)",
                    "Headset does not work: no answer came from the sound server" },
                Case { { .kind = SinkPanicked, .detail = "no more room" }, "audio processing failed: no more room",
                    "Audio processing failed: no more room" },
                Case { { PermissionDenied, headset }, fmt::format("Headset (PulseAudio) access was denied: {}", denied),
                    fmt::format("Headset: {}", denied) },
                Case { { NotRecording, headset, 40ms }, "there is no recording to stop 0.0 s into the stream",
                    "There is no recording to stop" },
            }) {
            EXPECT_EQ(recorder_error_message(c.error), c.for_logs);
            EXPECT_EQ(recorder_error_for_user(c.error), c.for_user);
        }
    }

    TEST(RecorderError, FromTheBackend)
    {
        // The same report means one thing when a device is opened and another while its stream runs.
        struct Case {
            // One failure is sent down both paths: recorder_error_from_backend must give the kind
            // in opening, classify_stream_error the kind in running. DeviceInUse, for example, is
            // DeviceBusy while opening but a plain Backend error once the stream runs.
            AudioFailure failure;
            RecorderErrorKind opening, running;
            std::string text;
        };
        auto const microphone = std::make_shared<FakeMicrophone>();
        // CaptureShared needs a sender to be built. The receiving half is dropped at once, because
        // classifying takes shared as const and no message is awaited here.
        CaptureShared const shared { make_channel<DeviceControl>().first };
        for (auto const& c : {
                 Case { AudioFailure::DeviceInvalidated, DeviceUnavailable, DeviceLost,
                     "the device was removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)" },
                 Case { AudioFailure::DeviceInUse, DeviceBusy, Backend,
                     "another application has exclusive use of the device (AUDCLNT_E_DEVICE_IN_USE, 0x8889000A)" },
                 Case {
                     AudioFailure::AccessDenied, PermissionDenied, PermissionDenied, "access is denied (0x80070005)" },
                 Case { AudioFailure::UnsupportedFormat, Backend, Backend,
                     "the device does not support this format (0x88890008)" },
                 Case { AudioFailure::ResourcesInvalidated, Backend, StreamInvalidated,
                     "the sound server ended (AUDCLNT_E_RESOURCES_INVALIDATED, 0x88890026)" },
                 Case { AudioFailure::ServiceNotRunning, Backend, StreamInvalidated,
                     "the sound server is not running (AUDCLNT_E_SERVICE_NOT_RUNNING, 0x88890010)" },
                 Case { AudioFailure::NotFound, Backend, StreamInvalidated,
                     "the audio endpoint is gone (the sound server restarted?) (ERROR_NOT_FOUND, 0x80070490)" },
                 Case { AudioFailure::TimedOut, Backend, Backend, "no answer came from the sound server (0x800705B4)" },
                 Case { AudioFailure { audio_code(0x88890003) }, Backend, Backend,
                     "the sound system reported an error (0x88890003)" },
             }) {
            // pass_on puts "why" in front of the failure but keeps the two apart: the detail stays
            // "why", and recorder_error_cause joins them with a colon when the text is made.
            auto const report = pass_on("why", c.failure).error();
            EXPECT_EQ(recorder_error_cause(report), "why: " + c.text);
            EXPECT_EQ(recorder_error_from_backend(report, {}),
                (Error { .kind = c.opening, .detail = "why", .failure = c.failure }));
            EXPECT_EQ(classify_stream_error(*microphone, shared, report),
                (Error { .kind = c.running, .detail = "why", .failure = c.failure }));
        }
        // Consent stays Allowed for the whole table, so there the failure decides the kind. From
        // here on a lost device is put down to the missing consent instead.
        microphone->consent = MicrophoneConsent::Denied;
        EXPECT_EQ(classify_stream_error(*microphone, shared, { DeviceUnavailable }).kind, PermissionDenied)
            << "a device also vanishes when the user takes it away from programs";
    }

    TEST(RecorderError, KeepsTheFirstFailureAndTellsItOnce)
    {
        auto [control, receiver] = make_channel<DeviceControl>();
        // The sender moves into shared while the receiver stays here, so the test can count what
        // record_failure sends.
        CaptureShared shared { std::move(control) };
        EXPECT_EQ(record_failure(shared, { NoAudio }).kind, NoAudio);
        // The second call returns the kind that is already stored, not the one it was given, so a
        // caller must go on with the returned error.
        EXPECT_EQ(record_failure(shared, { DeviceLost }).kind, NoAudio);
        EXPECT_TRUE(receiver.try_receive());
        // Two failures were recorded but one message was sent: the first try_receive takes it and
        // this one finds the channel empty.
        EXPECT_FALSE(receiver.try_receive());
    }

    TEST(MicrophoneConsent, NeedsAllThreeSwitches)
    {
        struct Case {
            // An empty optional stands for a value that the lookup did not find.
            std::optional<std::string> machine, user, desktop_programs;
            MicrophoneConsent consent;
        };
        // Allowed takes three exact "Allow" values. A single "Deny" settles the matter even when
        // another value is missing, as in the third row. A missing value or another spelling, such
        // as "deny", leaves the answer Undetermined.
        for (auto const& c : {
                 Case { "Allow", "Allow", "Allow", MicrophoneConsent::Allowed },
                 Case { "Deny", "Allow", "Allow", MicrophoneConsent::Denied },
                 Case { {}, "Deny", "Allow", MicrophoneConsent::Denied },
                 Case { "Allow", "Allow", {}, MicrophoneConsent::Undetermined },
                 Case { "Allow", "deny", "Allow", MicrophoneConsent::Undetermined },
             }) {
            std::string const store
                = R"(Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)";
            // The keys have the form root|key|name, just as the lambda below joins its arguments.
            // The desktop switch is looked up in the NonPackaged subkey, under the current user.
            std::map<std::string, std::optional<std::string>> const values {
                { "HKEY_LOCAL_MACHINE|" + store + "|Value", c.machine },
                { "HKEY_CURRENT_USER|" + store + "|Value", c.user },
                { "HKEY_CURRENT_USER|" + store + R"(\NonPackaged|Value)", c.desktop_programs },
            };
            // values.at throws on a key that is not in the map, so a lookup at another path fails
            // the test instead of passing for a missing value.
            EXPECT_EQ(microphone_consent([&](auto root, auto key, auto name) {
                return values.at(fmt::format("{}|{}|{}", root, key, name));
            }),
                c.consent);
        }
    }
}
}
