#include "libs/key_hook/key_tracker.h"

namespace sorvek {

KeyTracker::Outcome KeyTracker::handle(KeyInput const& input)
{
    Outcome outcome;
    bool const is_modifier = input.kind == KeyInput::Kind::Modifier || input.kind == KeyInput::Kind::AltGrControl;
    if (input.held && !is_modifier)
        follow(*input.held, outcome.events);

    switch (input.kind) {
    case KeyInput::Kind::Modifier: {
        auto const held = input.is_down ? m_modifiers | input.modifier : m_modifiers & ~input.modifier;
        if (std::exchange(m_modifiers, held) != held)
            outcome.events.push_back({ held, {}, input.is_down });
        break;
    }
    case KeyInput::Kind::MainKey:
        // The release of a click belongs to its press, whatever was released in between.
        if (!is_plain_click(m_modifiers, input.key) || (!input.is_down && m_last_pressed == input.key)) {
            m_last_pressed = input.is_down ? std::optional { input.key } : std::nullopt;
            outcome.events.push_back({ m_modifiers, input.key, input.is_down });
        }
        break;
    case KeyInput::Kind::AltGrControl:
        m_altgr_active = input.is_down;
        break;
    case KeyInput::Kind::Swallowed:
        outcome.needs_menu_mask = menu_key_is_held() && !std::exchange(m_is_menu_masked, true);
        break;
    case KeyInput::Kind::Locked:
        m_modifiers = no_modifiers;
        break;
    case KeyInput::Kind::Unlocked:
    case KeyInput::Kind::Resumed:
        break;
    }
    if (!menu_key_is_held())
        m_is_menu_masked = false;
    return outcome;
}

void KeyTracker::follow(Modifiers physical, std::vector<KeyEvent>& events)
{
    using enum Modifiers;
    if ((physical & CTRL_LEFT) == no_modifiers)
        m_altgr_active = false;
    for (auto const modifier :
        { CMD_LEFT, CMD_RIGHT, SHIFT_LEFT, SHIFT_RIGHT, CTRL_LEFT, CTRL_RIGHT, OPT_LEFT, OPT_RIGHT }) {
        if ((m_modifiers & ~physical & modifier) == no_modifiers)
            continue;
        m_modifiers = m_modifiers & ~modifier;
        events.push_back({ m_modifiers, {}, false });
    }
    m_modifiers = m_modifiers | (m_altgr_active ? physical & ~CTRL_LEFT : physical);
}

}
