#include "libs/audio_io/error.h"

#include <gtest/gtest.h>

namespace sorvek::audio_io {
namespace {
    using enum AudioIoErrorKind;

    TEST(AudioIoError, TellsKindAndTextOfACode)
    {
        struct Case {
            std::uint32_t code;
            AudioIoErrorKind kind;
            std::string text;
        };
        auto const unknown
            = [](std::string const& code) { return "the sound system reported an error (" + code + ")"; };
        for (auto const& c : {
                 Case { 0x88890003, Other, unknown("0x88890003") },
                 Case { 0x88890004, DeviceNotAvailable,
                     "the device was removed or disabled (AUDCLNT_E_DEVICE_INVALIDATED, 0x88890004)" },
                 Case { 0x88890006, Other, unknown("0x88890006") },
                 Case { 0x88890008, Other, "the device does not support this format (0x88890008)" },
                 Case { 0x8889000A, DeviceBusy,
                     "another application has exclusive use of the device (AUDCLNT_E_DEVICE_IN_USE, 0x8889000A)" },
                 Case { 0x88890010, StreamInvalidated,
                     "the sound server is not running (AUDCLNT_E_SERVICE_NOT_RUNNING, 0x88890010)" },
                 Case { 0x88890026, StreamInvalidated,
                     "the sound server ended (AUDCLNT_E_RESOURCES_INVALIDATED, 0x88890026)" },
                 Case { 0x80070005, PermissionDenied, "access is denied (0x80070005)" },
             }) {
            auto const error = error_with_context("Failed to start audio client", AudioFailure { audio_code(c.code) });
            EXPECT_EQ(error.kind, c.kind) << c.text;
            EXPECT_EQ(error_text(error), "Failed to start audio client: " + c.text);
        }
        EXPECT_EQ(error_text({ Xrun }), "A buffer underrun or overrun occurred.");
    }
}
}
