#pragma once
#include "libs/base/registration.h"

#include <mutex>

namespace sorvek {

// Keeps the model loaded from the key press until the dictation's task does so itself. Managed by the shell.
class HeldModel {
public:
    void hold(Registration guard)
    {
        std::lock_guard const lock { m_mutex };
        m_guard = std::move(guard);
    }
    void release() { hold({}); }

private:
    std::mutex m_mutex;
    Registration m_guard;
};

}
