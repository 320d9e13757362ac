#pragma once
#include "libs/platform/audio.h"

#include <string_view>

namespace sorvek::audio_io {

// What a caller tells apart.
enum class AudioIoErrorKind : std::uint8_t {
    DeviceNotAvailable, // It was unplugged, or there is none.
    DeviceBusy,
    PermissionDenied,
    StreamInvalidated, // Another stream may work.
    Xrun,              // Sound was lost; the stream goes on.
    Other,
};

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
