#pragma once
#include "libs/shell/commands.h"

namespace sorvek {

// Everything that the pages can call: the program's commands, and operations of the shell's services, which are written
// "service|operation". Any window may call any command, but only some of the operations.
class PageServices {
public:
    explicit PageServices(Shell&); // must outlive it
    // Main thread.
    void invoke(Invocation) const;

private:
    Shell& m_shell;
    CommandDispatcher const m_commands;
    CommandDispatcher const m_services;
};

// Whether a window's page may call this operation.
bool service_is_allowed(std::string_view window, std::string_view operation);

}
