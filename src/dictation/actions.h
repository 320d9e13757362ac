#pragma once
#include "libs/shell/shell.h"

#include <memory>
#include <string_view>

namespace sorvek {

// What a shortcut does, by the id of its binding. Whether a press or release of a dictation's shortcut is a start or a
// stop is the coordinator's to decide. An action tells the user itself what went wrong.
class ShortcutAction {
public:
    virtual ~ShortcutAction() = default;
    virtual void start(Shell&, std::string_view binding_id, std::string_view shortcut) = 0;
    virtual void stop(Shell&, std::string_view binding_id, std::string_view shortcut) = 0;
};

// "transcribe", "transcribe_with_post_process", "cancel" and "test"; nothing for any other id.
std::shared_ptr<ShortcutAction> find_shortcut_action(std::string_view binding_id);

// Stops the current dictation wherever it is, and discards it: the microphone, the engine, the text on its way. Returns
// at once; a worker does what can take time. Any thread.
void cancel_current_operation(Shell&);

// The shortcut that cancels is the applications' own key, Escape, at all other times: it is registered only while a
// dictation records. Call it after each change of that. Any thread; a worker does it.
void spawn_cancel_shortcut_sync(Shell&);

}
