#include "libs/shell/page_outbox.h"

#include "libs/base/record.h"
#include "libs/shell/shell.h"

namespace sorvek {

namespace {
    // For a page that never comes up.
    constexpr std::size_t max_held = 1000;

    // Nobody needs to see them late.
    bool is_momentary(std::string_view event) { return event == "mic-level" || event == "log://log"; }
}

void PageOutbox::restart()
{
    m_is_ready = false;
    m_wanted.clear();
}

void PageOutbox::add(ShellEvent const& event)
{
    if (m_is_ready ? m_wanted.contains(event.name) : !is_momentary(event.name) && m_events.size() < max_held)
        m_events.push_back({ event.name, event.json });
}

std::string PageOutbox::take()
{
    std::string text;
    if (!m_is_ready)
        return text;
    for (auto const& event : std::exchange(m_events, {})) {
        if (!m_wanted.contains(event.name)) // held before the page had said what it wants
            continue;
        text += text.empty() ? '[' : ',';
        text.append("[").append(json_text(event.name)).append(",").append(event.json).append("]");
    }
    return text.empty() ? text : text + ']';
}

}
