#pragma once
#include "src/shortcut/shortcut_implementation.h"
#include "src/shortcut/shortcut_records.h"

namespace sorvek {

// Keeps the shortcuts of the settings in force, with whichever `keyboard_implementation` the user has chosen. Main
// thread, unless it says otherwise; a call may wait a few milliseconds for the key hook.

// Puts all stored shortcuts in force. Fails when nothing could hear them. Later calls end a suspension.
Result<> start_shortcuts(Shell&, ShortcutListener);

// Puts the binding's current shortcut in force, in place of what was registered for its id. Fails if the shortcut makes
// no sense or is taken. While shortcuts are suspended it only checks that. For "cancel" and the reader's bindings: any
// thread but that of a shortcut's own action, and no suspension holds them up.
Result<> register_binding(Shell&, ShortcutBinding const&);
// Gives back what was registered for this binding's id, whatever the settings say by now. Threads as above.
Result<> unregister_binding(Shell&, ShortcutBinding const&);

// Gives a binding another shortcut and stores that. If it can't be had, the old one stays in force. The shortcut of
// "cancel" is only stored: each dictation registers it anew.
Result<BindingResponse> change_binding(Shell&, std::string id, std::string shortcut);
Result<BindingResponse> reset_binding(Shell&, std::string id);

// Hands all shortcuts over to another implementation, resets those that it can't serve, and stores both. If it can't be
// had, the old one stays. Ends a suspension.
Result<ImplementationChangeResult> change_keyboard_implementation(Shell&, KeyboardImplementation);

// While the user presses keys to record a shortcut, none of them may act. "cancel" belongs to the dictation. A
// suspension also ends when the screen locks, and a minute after the last key. Neither fails: what can't be done is
// logged.
Result<> suspend_all_shortcuts(Shell&);
Result<> resume_all_shortcuts(Shell&);

}
