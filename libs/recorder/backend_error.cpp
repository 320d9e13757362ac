#include "libs/recorder/backend_error.h"

#include "libs/base/text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

#include <fmt/format.h>

namespace sorvek::recorder {

namespace {
    BackendErrorClass platform_error_class(audio_io::AudioIoErrorKind kind)
    {
        using enum audio_io::AudioIoErrorKind;
        switch (kind) {
        case DeviceBusy:
            return BackendErrorClass::DeviceBusy;
        case DeviceChanged:
            return BackendErrorClass::DeviceChanged;
        case DeviceNotAvailable:
            return BackendErrorClass::DeviceUnavailable;
        case PermissionDenied:
            return BackendErrorClass::PermissionDenied;
        case RealtimeDenied:
            return BackendErrorClass::RealtimeDenied;
        case StreamInvalidated:
            return BackendErrorClass::StreamInvalidated;
        case UnsupportedConfig:
            return BackendErrorClass::UnsupportedFormat;
        case Xrun:
            return BackendErrorClass::Xrun;
        case HostUnavailable:
        case InvalidInput:
        case ResourceExhausted:
        case UnsupportedOperation:
        case Unclassified:
        case Unspecified:
            return BackendErrorClass::Other;
        }
        std::unreachable();
    }

    BackendErrorClass class_of(BackendErrorClass hint, std::string_view message)
    {
        if (hint == BackendErrorClass::PermissionDenied)
            return hint;
        auto const lower = to_ascii_lower(message);
        auto const says = [&](std::string_view marker) { return lower.contains(marker); };
        constexpr std::array denials { "access is denied", "permission denied", "0x80070005", "os error -2147024891" };
        if (std::ranges::any_of(denials, says))
            return BackendErrorClass::PermissionDenied;
        if (says("no input device found") || (says("failed to fetch preferred config") && says("coreaudio")))
            return BackendErrorClass::DeviceUnavailable;
        if (auto const code = os_error_code(message); hint == BackendErrorClass::Other && code
            && (AudioFailure { *code } == AudioFailure::NotFound
                || AudioFailure { *code } == AudioFailure::ServiceNotRunning))
            return BackendErrorClass::StreamInvalidated;
        return hint;
    }
}

std::optional<std::int32_t> os_error_code(std::string_view message)
{
    constexpr std::string_view opening = "(os error ";
    auto const start = message.rfind(opening);
    if (!message.ends_with(')') || start == message.npos)
        return {};
    auto number = message.substr(start + opening.size());
    number.remove_suffix(1);
    if (number.starts_with('+')) {
        number.remove_prefix(1);
        if (number.starts_with('-'))
            return {};
    }
    std::int32_t code = 0;
    auto const [end, error] = std::from_chars(number.data(), number.data() + number.size(), code);
    if (error != std::errc {} || end != number.data() + number.size())
        return {};
    return code;
}

CaptureBackendError classify_backend_error(BackendErrorClass hint, std::string message)
{
    auto const error_class = class_of(hint, message);
    auto const code = os_error_code(message);
    if (auto const reason = code ? audio_failure_reason(AudioFailure { *code }) : std::nullopt) {
        // The reason takes the place of a text that says no more than the number.
        if (auto const number = message.find("OS Error ");
            number != message.npos && message.contains("FormatMessageW()"))
            message.replace(number, message.npos, *reason);
        else
            message = fmt::format("{}: {}", message, *reason);
    }
    return { std::move(message), error_class };
}

CaptureBackendError backend_error_from_stream_error(audio_io::AudioIoError error)
{
    if (error.kind == audio_io::AudioIoErrorKind::RealtimeDenied)
        return { "Real-time scheduling was refused for the audio thread", BackendErrorClass::RealtimeDenied };
    if (error.kind == audio_io::AudioIoErrorKind::Xrun)
        return { "A buffer overrun or underrun occurred", BackendErrorClass::Xrun };
    return classify_backend_error(platform_error_class(error.kind), error_text(error));
}

CaptureBackendError backend_error_with_context(std::string_view context, audio_io::AudioIoError const& error)
{
    return classify_backend_error(platform_error_class(error.kind), fmt::format("{}: {}", context, error_text(error)));
}

}
