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
        Clock::duration next_is_repeat {};           // Nobody presses a shortcut again so soon.
        Clock::time_point up_by {};                  // unless another start comes
        std::optional<Clock::time_point> look_at {}; // The first repeat may come soon after: see note_stillness().
    };

    // The program was started for this binding. `repeat` is empty where nobody tells it.
    Start const& note(std::string_view binding_id, Clock::time_point at, std::optional<KeyRepeat> const& repeat);
    Start const& last() const { return m_last; }
    // At `look_at` of the start at this time, or later, the user had done nothing since. So they hold the keys.
    void note_stillness(Clock::time_point since);

private:
    std::string m_binding_id;
    Start m_last;
    Clock::time_point m_before {}; // when the start before that was
    bool m_is_still = false;
};

}
