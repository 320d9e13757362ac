#pragma once
#include "libs/shell/commands.h"
#include "libs/shell/events.h"
#include "src/shortcut/shortcut_keeper.h"

namespace sorvek {

// What pages are told of each key while the user records a shortcut. It never reaches the log: it is what the user
// types.
struct TarvoKeysEvent {
    std::vector<std::string> modifiers {}; // those that are held on both sides
    std::optional<std::string> key {};     // none for a modifier
    bool is_key_down = false;
    std::string hotkey_string {}; // all that is held, as parse_hotkey() reads it: "ctrl_left+space"
};
template<>
Type const& type_of<TarvoKeysEvent>();
inline constexpr Event<TarvoKeysEvent> tarvo_keys_event { "tarvo-keys-event" };
TarvoKeysEvent describe_key_event(KeyEvent const&);

// Commands: between them, pages get a `tarvo_keys_event` for each key, and no shortcut acts. They fail unless the
// settings choose the program's own key hook. Main thread.
Result<> start_key_recording(Shell&, State<ShortcutKeeper>, std::string binding_id);
Result<> stop_key_recording(State<ShortcutKeeper>);

}
