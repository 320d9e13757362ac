#include "libs/shell/gtk/last_will.h"

#include "libs/base/log.h"

namespace sorvek {

bool LastWill::make()
{
    if (m_shell && !m_shell->poll())
        return true;
    // Whatever ends the session may end this process first.
    auto shell = Child::start(
        "sh", { "-c", "trap '' INT TERM HUP; read -r end; " + m_command }, { .input = ChildOptions::Stream::Pipe });
    if (!shell) {
        log_warn("tarvo_app_lib::shortcut", "Escape stays with the applications: {}", shell.error().full_text());
        return false;
    }
    m_input = shell->take_input();
    m_shell = std::move(*shell);
    return true;
}

}
