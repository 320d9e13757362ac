#pragma once
#include "libs/base/resampler.h"

#include <functional>
#include <optional>

namespace sorvek::recorder {

// Frames at the device's rate in, chunks of one size at the delivery rate out.
class CaptureResampler {
public:
    // Gets a whole chunk of interleaved samples; the first `frames` are audio and the rest zeros.
    using PushChunk = std::function<void(std::span<float const> samples, std::size_t frames)>;

    CaptureResampler(
        std::size_t channels, std::uint32_t device_rate, std::uint32_t output_rate, std::size_t frames_per_chunk);

    // Begins a recording.
    void reset();
    void feed(std::span<float const> frames, PushChunk const&);
    // Ends a recording: its last sound, down to a chunk that is only begun. Its length is what the input implies.
    void flush(PushChunk const&);

    std::uint32_t output_rate() const { return m_output_rate; }
    std::size_t channels() const { return m_channels; }

private:
    void cut(std::span<float const> samples, PushChunk const&);

    std::size_t m_channels;
    std::uint32_t m_device_rate;
    std::uint32_t m_output_rate;
    std::size_t m_chunk_size;             // in samples
    std::optional<Resampler> m_resampler; // none when both rates are equal
    std::vector<float> m_resampled;
    std::vector<float> m_chunk;
};

}
