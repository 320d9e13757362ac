#include "libs/recorder/ring.h"

namespace sorvek::recorder {

namespace {
    // Full scale is -1 to just under 1. Unsigned samples lose their offset as integers, where that is exact.
    template<typename Stored, int Bits>
    struct Integer {
        using Storage = Stored;
        static float to_float(Stored sample)
        {
            constexpr auto scale = 1.0F / static_cast<float>(std::uint64_t { 1 } << (Bits - 1));
            if constexpr (std::is_signed_v<Stored>) {
                return static_cast<float>(sample) * scale;
            } else {
                constexpr auto offset = static_cast<Stored>(std::uint64_t { 1 } << (Bits - 1));
                return static_cast<float>(static_cast<std::make_signed_t<Stored>>(sample - offset)) * scale;
            }
        }
    };
    template<typename Stored>
    struct Float {
        using Storage = Stored;
        static float to_float(Stored sample) { return static_cast<float>(sample); }
    };

    // Calls action(format), where format.to_float converts a format.Storage.
    void with_format(CaptureSampleFormat format, auto action)
    {
        switch (format) {
        case CaptureSampleFormat::U8:
            return action(Integer<std::uint8_t, 8> {});
        case CaptureSampleFormat::I8:
            return action(Integer<std::int8_t, 8> {});
        case CaptureSampleFormat::U16:
            return action(Integer<std::uint16_t, 16> {});
        case CaptureSampleFormat::I16:
            return action(Integer<std::int16_t, 16> {});
        case CaptureSampleFormat::U24:
            return action(Integer<std::uint32_t, 24> {});
        case CaptureSampleFormat::I24:
            return action(Integer<std::int32_t, 24> {});
        case CaptureSampleFormat::U32:
            return action(Integer<std::uint32_t, 32> {});
        case CaptureSampleFormat::I32:
            return action(Integer<std::int32_t, 32> {});
        case CaptureSampleFormat::U64:
            return action(Integer<std::uint64_t, 64> {});
        case CaptureSampleFormat::I64:
            return action(Integer<std::int64_t, 64> {});
        case CaptureSampleFormat::F32:
            return action(Float<float> {});
        case CaptureSampleFormat::F64:
            return action(Float<double> {});
        }
        std::unreachable();
    }
}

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

void CaptureWriter::push_capture_frames(CaptureSamples samples)
{
    auto const frames = samples.length / m_channels;
    if (frames > 0)
        ++m_shared->callbacks;
    auto const stopping = m_shared->stop_requested.load();
    if (stopping && m_shared->stop_acknowledged)
        return;

    auto const slots = slots_per_frame(m_selection, static_cast<std::uint16_t>(m_channels));
    auto const fitting = std::min(m_ring->writable() / slots, frames);
    with_format(samples.format, [&]<typename Format>(Format) {
        auto const* next = static_cast<typename Format::Storage const*>(samples.address);
        m_ring->write(fitting * slots, [&](std::span<float> run) {
            if (slots == m_channels) {
                for (auto& slot : run)
                    slot = Format::to_float(*next++);
            } else if (m_selection.kind == ChannelSelection::Kind::Single) {
                for (auto& slot : run) {
                    slot = Format::to_float(next[m_selection.channel]);
                    next += m_channels;
                }
            } else {
                for (auto& slot : run) {
                    float sum = 0;
                    for (std::size_t channel = 0; channel < m_channels; ++channel)
                        sum += Format::to_float(*next++);
                    slot = sum / static_cast<float>(m_channels);
                }
            }
        });
    });
    if (fitting < frames)
        m_shared->dropped_frames += frames - fitting;
    if (m_shared->stop_requested)
        m_shared->stop_acknowledged = true;
}

}
