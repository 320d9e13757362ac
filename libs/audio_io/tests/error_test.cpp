#include "libs/audio_io/error.h"

#include <fmt/format.h>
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
        auto const unknown = [](int code) {
            return fmt::format("OS Error {0} (FormatMessageW() returned error 317) (os error {0})", code);
        };
        for (auto const& c : {
                 Case { 0x88890003, UnsupportedOperation, unknown(-2004287485) },
                 Case { 0x88890004, DeviceNotAvailable, unknown(-2004287484) },
                 Case { 0x88890006, Unclassified, unknown(-2004287482) },
                 Case {
                     0x88890008, UnsupportedConfig, "The device does not support this format. (os error -2004287480)" },
                 Case { 0x8889000A, DeviceBusy, unknown(-2004287478) },
                 Case { 0x8889000F, DeviceNotAvailable, unknown(-2004287473) },
                 Case { 0x88890010, HostUnavailable, unknown(-2004287472) },
                 Case { 0x88890016, UnsupportedConfig, unknown(-2004287466) },
                 Case { 0x88890026, StreamInvalidated, unknown(-2004287450) },
                 Case { 0x88890027, Unclassified, unknown(-2004287449) },
                 Case { 0x80070005, Unclassified, "Access is denied. (os error -2147024891)" },
                 Case { 0x80070490, Unclassified, unknown(-2147023728) },
             }) {
            AudioFailure const failure { audio_code(c.code) };
            EXPECT_EQ(error_of(failure), (AudioIoError { c.kind, c.text }));
            EXPECT_EQ(error_with_context("Failed to start audio client", failure),
                (AudioIoError { c.kind, "Failed to start audio client: " + c.text }));
        }
        EXPECT_EQ(error_text({ Xrun }), "A buffer underrun or overrun occurred.");
    }
}
}
