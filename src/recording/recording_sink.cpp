#include "src/recording/recording_sink.h"

#include "libs/base/speech.h"

#include <algorithm>

namespace sorvek {

// Room for ten minutes. The system gives memory only as it is written to, and growing would copy the samples.
static constexpr std::size_t expected_samples = speech_rate * 60 * 10;

RecordingSink::RecordingSink(
    Answer<std::monostate> first_samples, std::optional<PendingVad> vad, Callback on_levels, Callback on_samples)
    : m_first_samples(std::move(first_samples))
    , m_pending_vad(std::move(vad))
    , m_on_levels(std::move(on_levels))
    , m_on_samples(std::move(on_samples))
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

    m_unjudged.insert(m_unjudged.end(), audio.begin(), audio.end());
    await_vad({});
    judge();
}

void RecordingSink::finish()
{
    await_vad(Clock::never);
    if (m_vad) // With silence behind it the last frame is whole, too.
        m_unjudged.resize((m_unjudged.size() + vad_frame_size() - 1) / vad_frame_size() * vad_frame_size());
    judge();
}

void RecordingSink::await_vad(Clock::time_point until)
{
    if (!m_pending_vad)
        return;
    auto vad = m_pending_vad->wait(until);
    if (!vad && vad.error() == WaitFailure::TooLate)
        return;
    if (vad)
        m_vad = std::move(*vad);
    m_pending_vad.reset();
}

void RecordingSink::judge()
{
    if (m_pending_vad || m_unjudged.empty())
        return;
    if (!m_vad) {
        keep(m_unjudged);
        return m_unjudged.clear();
    }
    std::span<float const> rest { m_unjudged };
    for (auto const size = vad_frame_size(); rest.size() >= size; rest = rest.subspan(size))
        if (auto const frame = m_vad->detector->push_frame(rest.first(size)); !frame)
            keep(rest.first(size));
        else if (frame->is_speech)
            keep(frame->samples);
    m_unjudged.erase(m_unjudged.begin(), m_unjudged.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

void RecordingSink::keep(std::span<float const> samples)
{
    m_samples.insert(m_samples.end(), samples.begin(), samples.end());
    m_on_samples(samples);
}

bool RecordingSink::awaits_vad()
{
    await_vad({});
    return m_pending_vad.has_value();
}

std::optional<RecordingVad> RecordingSink::take_vad()
{
    await_vad(Clock::never);
    return std::exchange(m_vad, std::nullopt);
}

std::optional<VadDebugState> RecordingSink::vad_state() const
{
    return m_vad ? m_vad->detector->debug_state() : std::nullopt;
}

}
