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

}
