#pragma once
#include "libs/platform/keys.h"

#include <vector>

namespace sorvek {

// A press or release, with the modifiers that are held after it.
struct KeyEvent {
    Modifiers modifiers {};
    std::optional<Key> key; // Empty: it was a modifier's own.
    bool is_key_down = false;
    bool operator==(KeyEvent const&) const = default;
};

// Follows which modifiers are held, and makes good for releases that nobody reported.
class KeyTracker {
public:
    struct Outcome {
        std::vector<KeyEvent> events; // usually one
        bool needs_menu_mask = false; // An Alt or Super key would open a menu: the press beside it was swallowed.
    };
    Outcome handle(KeyInput const&);

private:
    void follow(Modifiers physical, std::vector<KeyEvent>&);
    bool menu_key_is_held() const { return (m_modifiers & (Modifiers::CMD | Modifiers::OPT)) != no_modifiers; }

    Modifiers m_modifiers {};
    std::optional<Key> m_last_pressed; // until its release
    bool m_altgr_active = false;       // between press and release of the Ctrl that nobody pressed
    bool m_is_menu_masked = false;     // since an Alt or Super key is held
};

}
