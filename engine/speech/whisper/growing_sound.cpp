#include "engine/speech/whisper/growing_sound.h"
#include <algorithm>

namespace ostrel::whisper {

namespace {

    // Places that are heard again beside what is new. Each is two frames, 20 ms.
    constexpr std::size_t before = 25;
    constexpr std::size_t behind = 20;
    constexpr std::size_t least_silence = 300; // frames
    constexpr float louder = 0.3f;             // By so much the silence may be wrong: 3 dB.

}

void GrowingSound::clear()
{
    m_frames = {};
    m_width = 0;
    m_heard = {};
}

void GrowingSound::hear(std::span<float const> samples)
{
    auto const n_old = m_frames.n_frames;
    auto const old_width = m_width;
    m_mel.extend(m_frames, samples);
    auto const count = m_frames.n_frames;
    if (m_width < std::min(frames_at_once, count + least_silence))
        m_width = std::min(frames_at_once, (count + silence_after + 1) / 2 * 2);
    auto const silence = silence_of(m_frames);
    bool const is_first = old_width == 0 || silence > m_silence + louder;
    if (is_first)
        m_silence = silence;
    auto const frames = window(m_frames, 0, m_width, m_silence);
    auto const n_places = m_width / 2;
    if (is_first) {
        m_network.encode(frames, m_heard, 0, n_places);
        return;
    }
    if (m_width > old_width)
        m_network.encode(frames, m_heard, old_width / 2, n_places);
    m_network.encode(
        frames, m_heard, n_old / 2 - std::min(n_old / 2, before), std::min(n_places, (count + 1) / 2 + behind));
}

}
