#include "src/commands/secure_input.h"

namespace sorvek {

template<>
Type const& type_of<SecureInputStatus>()
{
    using Status = SecureInputStatus;
    static constexpr Field fields[] = {
        field<&Status::enabled>("enabled", "Secure input is currently enabled (live check)"),
        field<&Status::sustained>("sustained",
            "Enabled continuously long enough to be considered stuck (not just a\npassword field gaining momentary "
            "focus)"),
        field<&Status::culprit_pid>("culprit_pid", ""),
        field<&Status::culprit_name>("culprit_name", ""),
        field<&Status::fallback_active>("fallback_active", "Carbon fallback registrations are currently active"),
        field<&Status::covered_bindings>("covered_bindings", "Binding ids shadow-registered with identical semantics"),
        field<&Status::degraded_bindings>(
            "degraded_bindings", "Side-specific binding ids widened to match either side while shadowed"),
        field<&Status::uncovered_bindings>(
            "uncovered_bindings", "Binding ids that cannot fire at all (e.g. fn+key, registration failure)"),
        field<&Status::recorder_blocked>("recorder_blocked",
            "The user tried to record a shortcut while secure input was active.\n"
            "Treated as user impact even when every binding is covered, so the\n"
            "warning banner appears and explains why recording refused."),
    };
    static constexpr Type type = record<Status>("SecureInputStatus", "", fields);
    return type;
}

template<>
Type const& type_of<KeyboardDiagnosticReport>()
{
    using Report = KeyboardDiagnosticReport;
    static constexpr Field fields[] = {
        field<&Report::secure_input_enabled>("secure_input_enabled", ""),
        field<&Report::culprit_pid>("culprit_pid", ""),
        field<&Report::culprit_name>("culprit_name", ""),
        field<&Report::key_down>("key_down", "Counts only — key identity is deliberately never captured."),
        field<&Report::key_up>("key_up", ""),
        field<&Report::flags_changed>("flags_changed", ""),
        field<&Report::mouse>("mouse", ""),
        field<&Report::duration_ms>("duration_ms", ""),
    };
    static constexpr Type type = record<Report>("KeyboardDiagnosticReport", "", fields);
    return type;
}

}
