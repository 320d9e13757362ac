#include "src/shortcut/shortcut_implementation.h"

namespace sorvek {

void ShortcutImplementation::report(std::string const& binding_id, std::string const& shortcut, bool is_pressed)
{
    if (is_pressed)
        m_held[binding_id] = shortcut;
    else
        m_held.erase(binding_id);
    m_listener(m_shell, binding_id, shortcut, is_pressed);
}

void ShortcutImplementation::release(std::string const& binding_id)
{
    if (auto const held = m_held.find(binding_id); held != m_held.end())
        report(binding_id, std::string { held->second }, false);
}

}
