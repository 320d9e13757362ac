#include "libs/recorder/capture_resampler.h"

#include <algorithm>

namespace sorvek::recorder {

CaptureResampler::CaptureResampler(
    std::size_t channels, std::uint32_t device_rate, std::uint32_t output_rate, std::size_t frames_per_chunk)
    : m_channels(channels)
    , m_device_rate(device_rate)
    , m_output_rate(output_rate)
    , m_chunk_size(channels * frames_per_chunk)
{
    if (device_rate != output_rate)
        m_resampler.emplace(device_rate, output_rate, channels);
    m_chunk.reserve(m_chunk_size);
}

void CaptureResampler::reset()
{
    if (m_resampler)
        m_resampler->reset();
    m_chunk.clear();
}

void CaptureResampler::feed(std::span<float const> frames, PushChunk const& push)
{
    if (!m_resampler)
        return cut(frames, push);
    m_resampled.clear();
    m_resampler->push(frames, m_resampled);
    cut(m_resampled, push);
}

void CaptureResampler::flush(PushChunk const& push)
{
    if (m_resampler) {
        m_resampled.clear();
        m_resampler->finish(m_resampler->frames_in() * m_output_rate / m_device_rate, m_resampled);
        cut(m_resampled, push);
    }
    if (m_chunk.empty())
        return;
    auto const frames = m_chunk.size() / m_channels;
    m_chunk.resize(m_chunk_size);
    push(m_chunk, frames);
    m_chunk.clear();
}

void CaptureResampler::cut(std::span<float const> samples, PushChunk const& push)
{
    while (!samples.empty()) {
        auto const piece = samples.first(std::min(samples.size(), m_chunk_size - m_chunk.size()));
        m_chunk.insert(m_chunk.end(), piece.begin(), piece.end());
        samples = samples.subspan(piece.size());
        if (m_chunk.size() == m_chunk_size) {
            push(m_chunk, m_chunk_size / m_channels);
            m_chunk.clear();
        }
    }
}

}
