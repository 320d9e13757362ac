#pragma once
#include "libs/key_hook/key_tracker.h"
#include "libs/shell/events.h"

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

// Records the keys of a new shortcut: pages get a `tarvo_keys_event` for each, and no shortcut acts. Fails
// unless the settings choose the program's own key hook. Main thread.
Result<> start_key_recording(Shell&, std::string binding_id);
Result<> stop_key_recording(Shell&);

}
