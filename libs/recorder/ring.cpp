#include "libs/recorder/ring.h"

#include <numeric>

namespace sorvek::recorder {

std::size_t slots_per_frame(ChannelSelection selection, std::uint16_t channels)
{
    return selection.kind == ChannelSelection::Kind::All ? channels : 1;
}

CaptureWriter::CaptureWriter(std::shared_ptr<AudioRing> ring, std::shared_ptr<CaptureShared> shared,
    ChannelSelection selection, std::uint16_t channels)
    : m_ring(std::move(ring))
    , m_shared(std::move(shared))
    , m_selection(selection)
    , m_channels(channels)
{
}

void CaptureWriter::push_capture_frames(std::span<float const> samples)
{
    auto const frames = samples.size() / m_channels;
    if (frames > 0)
        ++m_shared->callbacks;
    auto const stopping = m_shared->stop_requested.load();
    if (stopping && m_shared->stop_acknowledged)
        return;

    auto const slots = slots_per_frame(m_selection, static_cast<std::uint16_t>(m_channels));
    auto const fitting = std::min(m_ring->writable() / slots, frames);
    m_ring->write(fitting * slots, [&, next = samples.data()](std::span<float> run) mutable {
        for (auto& slot : run) {
            if (slots == m_channels) {
                slot = *next++;
                continue;
            }
            slot = m_selection.kind == ChannelSelection::Kind::Single
                ? next[m_selection.channel]
                : std::accumulate(next, next + m_channels, 0.0F) / static_cast<float>(m_channels);
            next += m_channels;
        }
    });
    if (fitting < frames)
        m_shared->dropped_frames += frames - fitting;
    if (m_shared->stop_requested)
        m_shared->stop_acknowledged = true;
}

}
