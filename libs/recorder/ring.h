#pragma once
#include "libs/recorder/capture_shared.h"

#include <algorithm>

namespace sorvek::recorder {

// Carries samples from one writing thread to one reading thread. Neither waits, locks or allocates.
class AudioRing {
public:
    // Touches all of its memory, so that the writer never waits for a page.
    explicit AudioRing(std::size_t capacity)
        : m_slots(capacity)
    {
    }

    // For the writer. `fill` gets one or two runs, in order, that hold `count` slots together.
    std::size_t writable() const { return m_slots.size() - (m_written.load(relaxed) - m_read.load(acquire)); }
    void write(std::size_t count, auto&& fill)
    {
        auto const position = m_written.load(relaxed);
        visit(position, count, fill);
        m_written.store(position + count, release);
    }

    // For the reader, likewise.
    std::size_t readable() const { return m_written.load(acquire) - m_read.load(relaxed); }
    void read(std::size_t count, auto&& use)
    {
        auto const position = m_read.load(relaxed);
        visit(position, count, use);
        m_read.store(position + count, release);
    }

private:
    static constexpr auto relaxed = std::memory_order_relaxed;
    static constexpr auto acquire = std::memory_order_acquire;
    static constexpr auto release = std::memory_order_release;

    void visit(std::uint64_t position, std::size_t count, auto& action)
    {
        auto const start = position % m_slots.size();
        auto const first = std::min(count, m_slots.size() - start);
        if (first > 0)
            action(std::span { m_slots }.subspan(start, first));
        if (count > first)
            action(std::span { m_slots }.first(count - first));
    }

    std::vector<float> m_slots;
    // On cache lines of their own: the two threads write them all the time.
    alignas(64) std::atomic<std::uint64_t> m_written = 0; // slots since the beginning
    alignas(64) std::atomic<std::uint64_t> m_read = 0;
};

// The audio callback: turns a device's buffer into frames of the ring.
class CaptureWriter {
public:
    // A Single selection must name a channel that the device has.
    CaptureWriter(std::shared_ptr<AudioRing>, std::shared_ptr<CaptureShared>, ChannelSelection, std::uint16_t channels);

    // Frames that don't fit are counted as dropped: the last ones of the buffer.
    void push_capture_frames(std::span<float const> interleaved);

private:
    std::shared_ptr<AudioRing> m_ring;
    std::shared_ptr<CaptureShared> m_shared;
    ChannelSelection m_selection;
    std::size_t m_channels;
};

// How many samples of each frame go through the ring.
std::size_t slots_per_frame(ChannelSelection, std::uint16_t channels);

}
