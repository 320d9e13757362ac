/*
 * Reads the boot-time clock and turns waits into deadlines on it, with never for those that would
 * not fit.
 */
#include "libs/base/clock.h"

#include <ctime>

namespace sorvek {

Clock::time_point Clock::now() noexcept
{
    timespec time {};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return time_point { std::chrono::seconds { time.tv_sec } + std::chrono::nanoseconds { time.tv_nsec } };
}

Clock::time_point Clock::in(duration wait) noexcept
{
    auto const start = now();
    // Subtracts first: start + wait could overflow.
    return wait >= never - start ? never : start + wait;
}

}
