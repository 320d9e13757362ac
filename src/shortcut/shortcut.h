#pragma once
#include "src/shortcut/shortcut_records.h"

namespace sorvek {

// Keeps the shortcuts of the settings in force, with whichever `keyboard_implementation` the user has chosen.

// Starts the program's own key hook with all stored shortcuts. Fails when the hook can't start.
Result<> init_key_hook_shortcuts(Shell&);

Result<> register_binding(Shell&, ShortcutBinding const&);
Result<> unregister_binding(Shell&, ShortcutBinding const&);

}
