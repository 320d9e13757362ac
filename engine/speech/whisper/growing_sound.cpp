#include "engine/speech/whisper/growing_sound.h"
#include <algorithm>

namespace ostrel::whisper {

namespace {

    // Places that are heard again beside what is new. Each is two frames, 20 ms.
    constexpr std::size_t before = 25;
    constexpr std::size_t well_before = 75;
    constexpr std::size_t behind = 20;
    constexpr std::size_t most_unsure
        = 250; // Without a pause it is heard well every 5 s, so that the end doesn't take long.
    constexpr std::size_t least_silence = 300; // frames
    constexpr float louder = 0.3f;             // By so much the silence may be wrong: 3 dB.

}

void GrowingSound::clear()
{
    m_frames = {};
    m_n_well = 0;
    m_width = 0;
    m_heard = {};
}

void GrowingSound::hear(std::span<float const> samples)
{
    bool const is_due = n_places() > m_n_well + most_unsure;
    auto const known = is_due ? m_n_well - std::min(m_n_well, well_before) : n_places() - std::min(n_places(), before);
    hear(samples, known, ort::Graph::Threads::One);
    if (is_due)
        m_n_well = n_places();
}

std::size_t GrowingSound::hear_well(std::span<float const> samples, ort::Graph::Threads threads)
{
    if (samples.size() / hop < m_frames.n_frames)
        clear(); // It was cut.
    auto const first = m_n_well - std::min(m_n_well, well_before);
    if (samples.size() / hop != m_frames.n_frames || m_n_well != n_places()) {
        hear(samples, first, threads);
        m_n_well = n_places();
    }
    return first * 2 * hop;
}

void GrowingSound::hear(std::span<float const> samples, std::size_t first, ort::Graph::Threads threads)
{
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
    if (is_first) {
        m_network.encode(frames, m_heard, 0, m_width / 2, threads);
        m_n_well = n_places();
        return;
    }
    if (m_width > old_width)
        m_network.encode(frames, m_heard, old_width / 2, m_width / 2, threads);
    m_network.encode(frames, m_heard, first, std::min(m_width / 2, (count + 1) / 2 + behind), threads);
}

}
