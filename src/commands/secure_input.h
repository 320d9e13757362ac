#pragma once
#include "libs/shell/events.h"

namespace sorvek {

// What pages ask about an application that keeps all keys to itself. No Linux desktop has that: nothing is ever
// secured.
struct SecureInputStatus {
    bool enabled = false;
    bool sustained = false;
    std::optional<std::int32_t> culprit_pid;
    std::optional<std::string> culprit_name;
    bool fallback_active = false;
    std::vector<std::string> covered_bindings;
    std::vector<std::string> degraded_bindings;
    std::vector<std::string> uncovered_bindings;
    bool recorder_blocked = false;
};
template<>
Type const& type_of<SecureInputStatus>();
inline constexpr Event<SecureInputStatus> secure_input_changed { "secure-input-changed" };

struct KeyboardDiagnosticReport {
    bool secure_input_enabled = false;
    std::optional<std::int32_t> culprit_pid;
    std::optional<std::string> culprit_name;
    std::uint32_t key_down = 0;
    std::uint32_t key_up = 0;
    std::uint32_t flags_changed = 0;
    std::uint32_t mouse = 0;
    std::uint32_t duration_ms = 0;
};
template<>
Type const& type_of<KeyboardDiagnosticReport>();

}
