#pragma once
#include "libs/shell/events.h"
#include "src/settings/settings.h"

namespace sorvek {

// The answer to a change of one shortcut.
struct BindingResponse {
    bool success = false;
    std::optional<ShortcutBinding> binding;
    std::optional<std::string> error;
};
template<>
Type const& type_of<BindingResponse>();

struct ImplementationChangeResult {
    bool success = false;
    std::vector<std::string> reset_bindings; // those whose shortcuts the new implementation can't serve
};
template<>
Type const& type_of<ImplementationChangeResult>();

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
