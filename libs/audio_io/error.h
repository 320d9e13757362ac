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

// Every failure of recording from a device. The kind alone decides what follows from it.
struct AudioIoError {
    AudioIoErrorKind kind;
    std::optional<std::string> message {};  // what was being done, or what was wrong with it
    std::optional<AudioFailure> failure {}; // what the system answered
    bool operator==(AudioIoError const&) const = default;
};
std::string error_text(AudioIoError const&); // for logs

template<typename T = void>
using AudioIoResult = std::expected<T, AudioIoError>;

AudioIoError error_of(AudioFailure);

// The failure with what was being done put in front.
AudioIoError error_with_context(std::string_view context, AudioIoError const&);
AudioIoError error_with_context(std::string_view context, AudioFailure);

}
