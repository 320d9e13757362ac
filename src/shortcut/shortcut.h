#pragma once
#include "src/shortcut/shortcut_records.h"
#include "src/shortcut/tarvo_keys.h"

namespace sorvek {

// Keeps the shortcuts of the settings in force, with whichever `keyboard_implementation` the user has chosen. Any
// thread; a call may wait a few milliseconds for the key hook.

// Starts the program's own key hook with all stored shortcuts. Fails when the hook can't start.
Result<> init_key_hook_shortcuts(Shell&, ShortcutListener);

// Puts the binding's current shortcut in force, in place of what was registered for its id. Fails if the shortcut makes
// no sense or is registered already.
Result<> register_binding(Shell&, ShortcutBinding const&);
// Gives back what was registered for this binding's id, whatever the settings say by now.
Result<> unregister_binding(Shell&, ShortcutBinding const&);

// Why a text is no shortcut, in words for the user.
Result<> validate_shortcut(std::string_view shortcut, KeyboardImplementation);

// Gives a binding another shortcut and stores that. If it can't be had, the old one stays in force. The shortcut of
// "cancel" is only stored: each dictation registers it anew.
Result<BindingResponse> change_binding(Shell&, std::string id, std::string shortcut);
Result<BindingResponse> reset_binding(Shell&, std::string id);

// While the user presses keys to record a shortcut, none of them may act. "cancel" belongs to the dictation. Neither
// fails: what can't be done is logged.
Result<> suspend_all_shortcuts(Shell&);
Result<> resume_all_shortcuts(Shell&);

}
