#pragma once
#include "libs/base/clock.h"
#include "libs/base/registration.h"

#include <memory>

namespace sorvek {

// The recordings that exist in memory alone. Managed by the shell: its end waits for their files. Any thread.
class UnwrittenRecordings : public std::enable_shared_from_this<UnwrittenRecordings> {
public:
    // Undo it once the file is there, or nobody wants one.
    Registration add()
    {
        std::lock_guard const lock { m_mutex };
        ++m_count;
        return Registration { [self = shared_from_this()] {
            std::lock_guard const lock { self->m_mutex };
            --self->m_count;
            self->m_changed.notify_all();
        } };
    }
    void wait(Clock::time_point until)
    {
        std::unique_lock lock { m_mutex };
        wait_until(m_changed, lock, until, {}, [&] { return m_count == 0; });
    }

private:
    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    int m_count = 0;
};

}
