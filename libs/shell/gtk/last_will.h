#pragma once
#include "libs/base/child.h"

namespace sorvek {

// Has a shell run a command as soon as this program has ended, however it did. It gives back keys that the desktop
// would go on taking from every application.
class LastWill {
public:
    explicit LastWill(std::string command)
        : m_command(std::move(command))
    {
    }

    // From now on. False if there is no shell: then nothing must be taken.
    bool make();

private:
    std::string const m_command;
    std::optional<Child> m_shell;
    FileDescriptor m_input; // Its end is ours.
};

}
