#pragma once
#include "libs/base/clock.h"

#include <algorithm>
#include <functional>

namespace sorvek {

// How long whoever has copied something may take to hand it out. Some need seconds: they have 5 for each answer as long
// as nobody waits for the result, and 0.5 from then on.
class OwnerPatience {
public:
    explicit OwnerPatience(std::function<bool()> somebody_waits)
        : m_somebody_waits(std::move(somebody_waits))
    {
    }
    // Ask it so often while the owner says nothing.
    static constexpr auto look_interval = std::chrono::milliseconds(50);
    bool allows_silence(Clock::time_point since)
    {
        look();
        return Clock::now() <= std::max(since, m_since) + std::chrono::milliseconds(m_is_awaited ? 500 : 5000);
    }
    // Whether there is time for another format.
    bool allows_more()
    {
        look();
        return Clock::now() <= m_since + std::chrono::seconds(m_is_awaited ? 3 : 15);
    }

private:
    void look()
    {
        if (m_is_awaited || !m_somebody_waits())
            return;
        m_is_awaited = true;
        m_since = Clock::now();
    }

    std::function<bool()> m_somebody_waits;
    bool m_is_awaited = false;
    Clock::time_point m_since = Clock::now(); // when the present limits began
};

}
