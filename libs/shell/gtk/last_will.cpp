#include "libs/shell/gtk/last_will.h"

namespace sorvek {

Result<> LastWill::make()
{
    if (m_shell && !m_shell->poll())
        return {};
    // Whatever ends the session may end this process first.
    auto shell = Child::start(
        "sh", { "-c", "trap '' INT TERM HUP; read -r end; " + m_command }, { .input = ChildOptions::Stream::Pipe });
    if (!shell)
        return std::unexpected(shell.error());
    m_input = shell->take_input();
    m_shell = std::move(*shell);
    return {};
}

}
