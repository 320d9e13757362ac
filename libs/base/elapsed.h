#pragma once
#include "libs/base/clock.h"

namespace sorvek {

// How long something took, for logs and reports.
inline std::int64_t milliseconds_since(Clock::time_point start)
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}
inline double seconds_since(Clock::time_point start)
{
    return std::chrono::duration<double> { Clock::now() - start }.count();
}

}
