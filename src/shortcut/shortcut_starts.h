#pragma once
#include "libs/platform/desktop_shortcuts.h"

namespace sorvek {

// GNOME before 48 starts the program for a shortcut, and again and again while its keys are held. This tells such a
// start from a new press. It only decides: its caller looks at clock and desktop.
class ShortcutStarts {
public:
    using KeyRepeat = DesktopShortcuts::KeyRepeat;
    enum class Kind {
        Press,
        Repeat, // The keys are still held.
        Unsure, // A press, unless another start follows within `next_is_repeat`.
    };
    struct Start {
        Kind kind = Kind::Press;
        Clock::time_point at {};
        Clock::duration next_is_repeat {}; // Nobody presses a shortcut again so soon.
    };

    // The program was started for this binding. `repeat` is empty where nobody tells it.
    Start const& note(std::string_view binding_id, Clock::time_point at, std::optional<KeyRepeat> const& repeat);
    Start const& last() const { return m_last; }
    // The user had done nothing from this press until then. So they held its keys: tell it again and again.
    void note_held(Clock::time_point pressed_at, Clock::time_point until);
    // Then they did something: most often they let go.
    void note_action(Clock::time_point pressed_at, Clock::time_point action_at);

private:
    std::string m_binding_id;
    Start m_last;
    Clock::time_point m_pressed_at {}; // of its press
    Clock::time_point m_before {};     // of the press before
    Clock::time_point m_held_until {};
    std::optional<Clock::time_point> m_action_at;
};

}
