#include "src/reader/session.h"

#include <algorithm>

namespace sorvek {

static constexpr std::size_t sentences_ahead = 4; // with the current one

std::vector<ReadingStep> ReadingSession::handle(ReadingEvent event)
{
    std::vector<ReadingStep> steps;
    auto const pause = [&](bool is_paused) {
        if (is_paused != std::exchange(m_is_paused, is_paused) && m_is_playing)
            steps.push_back({ is_paused ? ReadingStep::Pause : ReadingStep::Resume });
    };
    if (std::holds_alternative<reading_event::TogglePause>(event)) {
        pause(!m_is_paused);
    } else if (std::holds_alternative<reading_event::Pause>(event)) {
        pause(true);
    } else if (auto const* const move = std::get_if<reading_event::Move>(&event)) {
        auto const last = static_cast<std::ptrdiff_t>(m_count) - 1;
        m_current = static_cast<std::size_t>(
            std::clamp<std::ptrdiff_t>(static_cast<std::ptrdiff_t>(m_current) + move->by, 0, last));
        if (std::exchange(m_is_playing, false))
            steps.push_back({ ReadingStep::Silence });
    } else if (std::holds_alternative<reading_event::NewVoice>(event)) {
        m_clips.clear(); // What plays has its own copy.
        m_asked.reset();
    } else if (auto* const made = std::get_if<reading_event::Made>(&event)) {
        m_clips[made->sentence] = std::move(made->clip);
        m_asked.reset();
    } else if (std::exchange(m_is_playing, false)) {
        ++m_current;
    }
    return next(std::move(steps));
}

std::vector<ReadingStep> ReadingSession::next(std::vector<ReadingStep> steps)
{
    if (m_current >= m_count) {
        steps.push_back({ ReadingStep::End });
        return steps;
    }
    auto const end = std::min(m_current + sentences_ahead, m_count);
    std::erase_if(m_clips, [&](auto const& clip) { return clip.first < m_current || clip.first >= end; });
    if (m_is_paused)
        return steps;
    if (!m_is_playing && m_clips.contains(m_current)) {
        m_is_playing = true;
        steps.push_back({ ReadingStep::Play, m_current });
    }
    for (auto sentence = m_current + m_is_playing; sentence < end && !m_asked; ++sentence) {
        if (!m_clips.contains(sentence)) {
            m_asked = sentence;
            steps.push_back({ ReadingStep::Make, sentence });
        }
    }
    return steps;
}

}
