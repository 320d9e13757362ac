/*
 * Runs the speech engine's voice model on the CPU. load() starts the backends, loads the model and
 * opens a session, in this order, and a failure names the step it happened in. push_frame() judges
 * a single frame through speech_probabilities(), which feeds the session, so both advance the same
 * m_session.
 */
#include "src/voice_activity/silero_vad.h"

#include <fmt/format.h>

namespace sorvek {

static constexpr float speech_threshold = 0.3F;

Result<std::unique_ptr<SileroVad>> SileroVad::load(std::filesystem::path const& path)
{
    if (auto const started = ensure_cpu_backends(); !started)
        return fail(fmt::format("Failed to initialize ostrel CPU backend: {}", started.error()));
    auto model = load_engine_model(path, EngineBackend::Cpu);
    if (!model)
        return fail(fmt::format("Failed to load VAD model: {}", model.error().display_text()));
    auto session = open_vad_session(std::move(*model));
    if (!session)
        return fail(fmt::format("Failed to create VAD session: {}", session.error().display_text()));
    return std::unique_ptr<SileroVad> { new SileroVad(std::move(*session)) };
}

Result<VadFrame> SileroVad::push_frame(std::span<float const> frame)
{
    // speech_probabilities() accepts any number of whole frames, even none, but front() below
    // needs the result of exactly one.
    if (frame.size() != frame_size())
        return fail(fmt::format("expected {} samples, got {}", frame_size(), frame.size()));
    auto const probabilities = speech_probabilities(frame);
    if (!probabilities)
        return std::unexpected(probabilities.error());
    return probabilities->front() > speech_threshold ? VadFrame { true, frame } : VadFrame {};
}

Result<std::vector<float>> SileroVad::speech_probabilities(std::span<float const> samples)
{
    if (samples.size() % frame_size() != 0)
        return fail(fmt::format("expected whole {}-sample frames, got {} samples", frame_size(), samples.size()));
    auto const probabilities = m_session.feed(samples);
    if (!probabilities)
        return fail(fmt::format("Silero VAD error: {}", probabilities.error().display_text()));
    // Callers match probabilities to frames by index, so a missing or extra one would shift all
    // positions after it.
    if (probabilities->size() != samples.size() / frame_size())
        return fail(fmt::format("Silero VAD returned {} probabilities for {} frames", probabilities->size(),
            samples.size() / frame_size()));
    return std::vector<float> { probabilities->begin(), probabilities->end() };
}

}
