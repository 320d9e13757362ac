#include "libs/engine_binding/errors.h"

#include <limits>

#include <fmt/format.h>

namespace sorvek {

using Kind = OstrelError::Kind;

std::unexpected<OstrelError> refuse(Kind kind, std::string message)
{
    return std::unexpected(OstrelError { kind, std::move(message) });
}

std::string status_message(ostrel_status status, std::string_view operation)
{
    auto const text = ostrel_status_string(status);
    return fmt::format(
        "{}: {} (status {})", operation, text ? to_valid_utf8(text) : fmt::format("status {}", status), status);
}

OstrelError error_from_status(ostrel_status status, std::string_view operation)
{
    auto const kind = [status] {
        switch (status) {
        case OSTREL_INVALID_ARGUMENT:
        case OSTREL_WRONG_STATE:
            return Kind::InvalidArgument;
        case OSTREL_NOT_IMPLEMENTED:
            return Kind::NotImplemented;
        case OSTREL_FILE_NOT_FOUND:
            return Kind::ModelFileNotFound;
        case OSTREL_NOT_A_MODEL_FILE:
        case OSTREL_UNKNOWN_FAMILY:
        case OSTREL_DAMAGED_FILE:
            return Kind::ModelLoad;
        case OSTREL_OUT_OF_MEMORY:
            return Kind::OutOfMemory;
        case OSTREL_BACKEND_ERROR:
            return Kind::Backend;
        case OSTREL_UNSUPPORTED_TASK:
        case OSTREL_UNSUPPORTED_LANGUAGE:
        case OSTREL_UNSUPPORTED_STREAMING:
        case OSTREL_OTHER_FAMILY:
        case OSTREL_UNSUPPORTED_OPTION:
            return Kind::Unsupported;
        case OSTREL_ABORTED:
            return Kind::Aborted;
        case OSTREL_BAD_RECORD_SIZE:
            return Kind::BadStructSize;
        case OSTREL_INPUT_TOO_LONG:
            return Kind::InputTooLong;
        case OSTREL_OUTPUT_TRUNCATED:
            return Kind::OutputTruncated;
        case OSTREL_OUTPUT_REPEATS:
            return Kind::OutputRepetition;
        case OSTREL_WRONG_MODEL_KIND:
            return Kind::UnsupportedRole;
        case OSTREL_INPUT_TOO_SHORT:
            return Kind::InputTooShort;
        default:
            return Kind::Other;
        }
    }();
    return { kind, status_message(status, operation) };
}

EngineResult<> check(ostrel_status status, std::string_view operation)
{
    if (status != OSTREL_OK)
        return std::unexpected(error_from_status(status, operation));
    return {};
}

EngineResult<std::int32_t> checked_count(std::size_t count)
{
    if (count > std::numeric_limits<std::int32_t>::max())
        return refuse(Kind::InvalidArgument, fmt::format("length {} exceeds i32::MAX", count));
    return static_cast<std::int32_t>(count);
}

EngineResult<> check_text(std::string_view text)
{
    if (auto const position = text.find('\0'); position != text.npos)
        return refuse(Kind::Nul, fmt::format("nul byte found in provided data at position: {}", position));
    return {};
}

std::string OstrelError::display_text() const
{
    auto const prefix = [this]() -> std::string_view {
        switch (kind) {
        case Kind::InvalidArgument:
            return "invalid argument: ";
        case Kind::NotImplemented:
            return "not implemented by this model: ";
        case Kind::ModelFileNotFound:
            return "model file not found: ";
        case Kind::ModelLoad:
            return "model load failed: ";
        case Kind::OutOfMemory:
            return "out of memory: ";
        case Kind::Backend:
            return "backend error: ";
        case Kind::Unsupported:
            return "unsupported request: ";
        case Kind::BadStructSize:
            return "ABI struct-size mismatch: ";
        case Kind::InputTooLong:
            return "input too long: ";
        case Kind::Aborted:
            return "operation aborted: ";
        case Kind::OutputTruncated:
            return "output truncated before end-of-stream: ";
        case Kind::OutputRepetition:
            return "output began repeating before end-of-stream: ";
        case Kind::UnsupportedRole:
            return "unsupported role: ";
        case Kind::InputTooShort:
            return "input too short: ";
        case Kind::VersionMismatch:
            return "native library version mismatch: ";
        case Kind::Nul:
            return "string contains an interior NUL byte: ";
        case Kind::Busy:
            return "model busy: ";
        case Kind::Other:
            return "";
        }
        return "";
    }();
    return fmt::format("{}{}", prefix, message);
}

}
