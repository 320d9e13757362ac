#pragma once
#include "libs/platform/audio.h"

#include <string_view>

namespace sorvek::audio_io {

enum class AudioIoErrorKind : std::uint8_t {
    DeviceBusy,
    DeviceChanged,
    DeviceNotAvailable,
    HostUnavailable,
    InvalidInput,
    PermissionDenied,
    RealtimeDenied,
    ResourceExhausted,
    StreamInvalidated,
    UnsupportedConfig,
    UnsupportedOperation,
    Xrun,
    Unclassified,
    Unspecified,
};
std::string_view description(AudioIoErrorKind); // one or two sentences for the user

// Every failure of recording from a device.
struct AudioIoError {
    AudioIoErrorKind kind;
    std::optional<std::string> message {}; // Empty where the kind says everything.
    bool operator==(AudioIoError const&) const = default;
};
std::string error_text(AudioIoError const&);

template<typename T = void>
using AudioIoResult = std::expected<T, AudioIoError>;

// The message always ends with the number, from which readers tell what the kind leaves open:
// "Access is denied. (os error -2147024891)".
AudioIoError error_of(AudioFailure);

// The failure with what was being done put in front.
AudioIoError error_with_context(std::string_view context, AudioIoError const&);
AudioIoError error_with_context(std::string_view context, AudioFailure);

}
