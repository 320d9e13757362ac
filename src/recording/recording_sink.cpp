#include "src/recording/recording_sink.h"

#include "libs/base/speech.h"

#include <algorithm>

namespace sorvek {

// Room for ten minutes. The system gives memory only as it is written to, and growing would copy the samples.
static constexpr std::size_t expected_samples = speech_rate * 60 * 10;

RecordingSink::RecordingSink(
    Answer<std::monostate> first_samples, RecordingVad vad, bool drops_silence, Callback on_levels, Callback on_samples)
    : m_first_samples(std::move(first_samples))
    , m_vad(std::move(vad))
    , m_on_levels(std::move(on_levels))
    , m_on_samples(std::move(on_samples))
    , m_drops_silence(drops_silence)
{
    m_samples.reserve(expected_samples);
}

void RecordingSink::on_chunk(
    std::span<float const> samples, std::size_t frames, std::uint16_t channels, std::uint32_t /* sample_rate */)
{
    if (!m_first_samples.given())
        m_first_samples({});
    auto const audio = samples.first(frames * channels);
    m_heard_nonzero = m_heard_nonzero || std::ranges::any_of(audio, [](float sample) { return sample != 0; });
    if (auto const levels = m_visualizer.push(audio))
        m_on_levels(*levels);

    if (!m_drops_silence)
        return keep(audio);
    // The last chunk goes in with its padding: the detector takes nothing but whole frames.
    auto const frame = m_vad.detector->push_frame(samples);
    if (!frame)
        keep(audio);
    else if (frame->is_speech)
        keep(frame->samples);
}

void RecordingSink::keep(std::span<float const> samples)
{
    m_samples.insert(m_samples.end(), samples.begin(), samples.end());
    m_on_samples(samples);
}

std::optional<VadDebugState> RecordingSink::vad_state() const
{
    return m_drops_silence ? m_vad.detector->debug_state() : std::nullopt;
}

}
