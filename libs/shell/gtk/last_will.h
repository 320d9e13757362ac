#pragma once
#include "libs/base/child.h"

namespace sorvek {

// Has a shell run a command as soon as this program has ended, however it did: for what would outlive it elsewhere.
class LastWill {
public:
    explicit LastWill(std::string command)
        : m_command(std::move(command))
    {
    }

    // From now on. Does nothing if it is in force.
    Result<> make();

private:
    std::string const m_command;
    std::optional<Child> m_shell;
    FileDescriptor m_input; // Its end is ours.
};

}
