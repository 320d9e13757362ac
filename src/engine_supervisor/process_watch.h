#pragma once
#include <chrono>

namespace sorvek {

// Tells a process that hangs from one that is slow.
//
//     ProcessWatch watch { child.pid() };
//     …                                    // a second later, and again and again
//     if (!watch.is_at_work()) …
class ProcessWatch {
public:
    explicit ProcessWatch(int pid)
        : m_pid(pid)
    {
    }

    // Whether it has computed since the last call, or is about to: on a busy machine it waits for its turn, on a slow
    // one for the disk. Also true where the system doesn't tell.
    bool is_at_work();

private:
    int m_pid;
    std::chrono::nanoseconds m_computed { -1 }; // on all its threads
};

}
