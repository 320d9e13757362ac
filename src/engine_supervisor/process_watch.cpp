#include "src/engine_supervisor/process_watch.h"

#include "libs/base/file.h"

#include <ctime>
#include <filesystem>
#include <utility>

#include <fmt/format.h>

namespace sorvek {

namespace {
    std::chrono::nanoseconds computing_time(int pid)
    {
        clockid_t clock {};
        timespec time {};
        if (clock_getcpuclockid(pid, &clock) != 0 || clock_gettime(clock, &time) != 0)
            return std::chrono::nanoseconds { -1 };
        return std::chrono::seconds { time.tv_sec } + std::chrono::nanoseconds { time.tv_nsec };
    }

    // Sleeping threads wait for somebody else's work, stopped ones for nothing.
    bool all_threads_sleep(int pid)
    {
        auto n_threads = 0;
        std::error_code error;
        std::filesystem::directory_iterator thread { fmt::format("/proc/{}/task", pid), error };
        for (; !error && thread != std::filesystem::directory_iterator {}; thread.increment(error)) {
            auto const stat = read_file(thread->path() / "stat").value_or("");
            auto const name_end = stat.rfind(')'); // The name may hold anything.
            if (name_end == stat.npos || name_end + 2 >= stat.size())
                continue; // It has just ended.
            ++n_threads;
            if (auto const state = stat[name_end + 2]; state != 'S' && state != 'T')
                return false;
        }
        return !error && n_threads > 0;
    }
}

bool ProcessWatch::is_at_work()
{
    auto const computed = computing_time(m_pid);
    auto const before = std::exchange(m_computed, computed);
    return computed != before || computed.count() < 0 || !all_threads_sleep(m_pid);
}

}
