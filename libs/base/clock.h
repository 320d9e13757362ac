#pragma once
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>

namespace sorvek {

// Monotonic time that goes on while the machine sleeps. Every limit that a user would notice is measured with it.
// What decides by time takes the time as an argument, so that tests hand it in.
struct Clock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<Clock>;
    static constexpr bool is_steady = true;
    static time_point now() noexcept;

    static constexpr time_point never = time_point::max();
    // The time that lies `wait` ahead; a wait too long for the clock is never over.
    static time_point in(duration wait) noexcept;
};

// Waits until done() holds, the deadline has passed or a stop is asked for; true exactly if done() holds.
// A condition variable's own deadline stands still while the machine sleeps: this one doesn't.
template<typename Done>
bool wait_until(std::condition_variable_any& changed, std::unique_lock<std::mutex>& lock, Clock::time_point deadline,
    std::stop_token const& stop, Done done)
{
    using namespace std::chrono_literals;
    if (deadline == Clock::never)
        return changed.wait(lock, stop, done);
    for (;;) {
        if (done())
            return true;
        auto const now = Clock::now();
        if (now >= deadline || stop.stop_requested())
            return false;
        changed.wait_for(lock, stop, std::min<Clock::duration>(deadline - now, 1s), done);
    }
}

}
