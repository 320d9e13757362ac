#include "src/shortcut/shortcut_starts.h"

#include <algorithm>
#include <utility>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto quickest_fingers = 100ms; // to let go of a shortcut and press it again
    // A busy desktop starts the program by so much early or late, seen from the last time, and not always in order.
    constexpr auto early = 150ms;
    constexpr auto late = 250ms;
    constexpr auto usually_late = 150ms; // where waiting for more would be felt
    constexpr auto longest_hold = 1s;    // without a repeat
    constexpr auto untold_delay = 700ms;
    constexpr auto last_repeat = 300ms; // after the keys are up
}

ShortcutStarts::Start const& ShortcutStarts::note(
    std::string_view binding_id, Clock::time_point at, std::optional<KeyRepeat> const& repeat)
{
    auto const [is_on, delay, interval] = repeat.value_or(KeyRepeat {});
    auto const is_same = std::exchange(m_binding_id, binding_id) == binding_id;
    auto const gap = at - m_last.at;
    auto const is_released = m_action_at && at > *m_action_at + last_repeat;
    auto const row_end
        = is_released ? std::min(m_last.next_is_repeat, interval + quickest_fingers) : m_last.next_is_repeat;
    auto const is_repeat = gap <= row_end || at <= m_held_until + quickest_fingers;
    auto const may_be_first_repeat
        = repeat && is_on && m_last.kind != Kind::Repeat && gap >= delay - early && gap <= delay + late;

    Start start { .at = std::max(at, m_last.at), .next_is_repeat = quickest_fingers };
    if (is_same && (is_repeat || may_be_first_repeat))
        start.kind = is_repeat ? Kind::Repeat : Kind::Unsure;
    if (!repeat) {
        start.next_is_repeat = untold_delay;
    } else if (is_on && start.kind != Kind::Press) {
        start.next_is_repeat = interval + (start.kind == Kind::Repeat ? late : usually_late);
    }
    if (start.kind != Kind::Repeat) {
        m_before = std::exchange(m_pressed_at, start.at);
        m_action_at.reset();
    }
    return m_last = start;
}

void ShortcutStarts::note_held(Clock::time_point pressed_at, Clock::time_point until)
{
    if (pressed_at == m_pressed_at && until <= m_last.at + longest_hold) // Else there would have been repeats.
        m_held_until = until;
    else if (pressed_at == m_before && m_last.kind == Kind::Unsure && m_last.at <= until + quickest_fingers)
        m_last.kind = Kind::Repeat; // A busy desktop has answered late.
}

void ShortcutStarts::note_action(Clock::time_point pressed_at, Clock::time_point action_at)
{
    if (pressed_at == m_pressed_at)
        m_action_at = action_at;
}

}
