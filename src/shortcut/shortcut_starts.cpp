#include "src/shortcut/shortcut_starts.h"

#include <algorithm>
#include <utility>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto quickest_fingers = 100ms;
    // A busy desktop starts the program by so much early or late, and not always in order.
    constexpr auto early = 50ms;
    constexpr auto late = 250ms;
    constexpr auto usually_late = 150ms; // where waiting for more would be felt
    constexpr auto longest_hold = 1s;    // that a text waits for, if no repeat tells of it
    constexpr auto untold_delay = 700ms;
}

ShortcutStarts::Start const& ShortcutStarts::note(
    std::string_view binding_id, Clock::time_point at, std::optional<KeyRepeat> const& repeat)
{
    auto const [is_on, delay, interval] = repeat.value_or(KeyRepeat {});
    auto const is_same = std::exchange(m_binding_id, binding_id) == binding_id;
    auto const is_still = std::exchange(m_is_still, false);
    auto const gap = at - m_last.at;
    auto const is_in_row = gap <= m_last.next_is_repeat;
    auto const is_first_due = m_last.look_at && at >= *m_last.look_at && gap <= delay + late;

    Start start { .at = std::max(at, m_last.at), .next_is_repeat = quickest_fingers, .up_by = at + longest_hold };
    if (is_same && (is_in_row || is_first_due))
        start.kind = is_in_row || is_still ? Kind::Repeat : Kind::Unsure;
    if (!repeat) {
        start.next_is_repeat = untold_delay;
    } else if (is_on) {
        auto const next = start.kind == Kind::Repeat ? interval : delay;
        start.up_by = std::min(start.up_by, at + next + usually_late);
        if (start.kind != Kind::Press)
            start.next_is_repeat = interval + (start.kind == Kind::Repeat ? late : usually_late);
        if (start.kind != Kind::Repeat)
            start.look_at = at + delay - early;
    }
    m_before = m_last.at;
    return m_last = start;
}

void ShortcutStarts::note_stillness(Clock::time_point since)
{
    if (since == m_last.at)
        m_is_still = true;
    else if (since == m_before && m_last.kind == Kind::Unsure) // A busy desktop has answered late.
        m_last.kind = Kind::Repeat;
}

}
