#pragma once
#include "libs/base/text.h"
#include "libs/engine_binding/engine.h"

// What each call of the engine needs. For this folder only.
namespace sorvek {

inline std::string copy(char const* text) { return text ? to_valid_utf8(text) : std::string {}; }
inline std::optional<std::string> copy_if_any(char const* text)
{
    return text && *text ? std::optional { to_valid_utf8(text) } : std::nullopt;
}

// A record of the engine with its header and defaults.
template<typename Record>
Record made_by(void (*init)(Record*))
{
    Record record {};
    init(&record);
    return record;
}

inline TimestampKind timestamp_kind(std::int32_t code)
{
    return code >= 0 && code <= 4 ? static_cast<TimestampKind>(code) : TimestampKind::None;
}

std::unexpected<OstrelError> refuse(OstrelError::Kind, std::string message);

// What a status means. `operation` says what was tried: "load model.gguf".
EngineResult<> check(ostrel_status, std::string_view operation);
OstrelError error_from_status(ostrel_status, std::string_view operation);
std::string status_message(ostrel_status, std::string_view operation);

// The engine counts in 32 bits.
EngineResult<std::int32_t> checked_count(std::size_t);
// The engine takes texts with a final NUL: one inside would cut the text off.
EngineResult<> check_text(std::string_view);

}
