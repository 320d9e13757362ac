#pragma once
#include "libs/shell/commands.h"
#include "src/shortcut/shortcut_keeper.h"

// What pages call when the user chooses other keys for a binding. Main thread.
namespace sorvek {

struct BindingResponse {
    bool success = false;
    std::optional<ShortcutBinding> binding; // as it is stored now
    std::optional<std::string> error;       // why the binding has its old keys still
};
template<>
Type const& type_of<BindingResponse>();

// Puts the shortcut in force, and stores it. If it can't be had, the old one stays. That of "cancel" is only stored:
// each dictation registers it anew. What isn't a shortcut at all is an error in place of a response.
Result<BindingResponse> change_binding(Shell&, State<ShortcutKeeper>, std::string id, std::string shortcut);
Result<BindingResponse> reset_binding(Shell&, State<ShortcutKeeper>, std::string id);

}
