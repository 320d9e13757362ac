/*
 * Smooths a detector's decisions into stretches of speech and builds the detector for recordings.
 * push_frame() keeps each frame in m_recent and asks the inner detector. Outside speech it then
 * counts voiced frames towards a beginning, within speech it counts the hangover down. The emitted
 * marks in m_recent keep a new beginning from repeating frames that were already handed out.
 */
#include "src/voice_activity/smoothed_vad.h"

#include "libs/base/log.h"
#include "src/settings/settings.h"
#include "src/voice_activity/keen_vad.h"

#include <chrono>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    // How many frames cover a time.
    std::size_t frames_in(std::chrono::milliseconds time, std::size_t frame_size)
    {
        // 16 samples make a millisecond. The division rounds up: 450 ms are 7200 samples, or 29
        // frames of 256.
        auto const samples = static_cast<std::size_t>(time.count()) * 16;
        return (samples + frame_size - 1) / frame_size;
    }
}

// The initialisers depend on the order of the members: m_inner must be set before its frame size
// is read, and m_prefill_frames before it is copied.
SmoothedVad::SmoothedVad(std::unique_ptr<VoiceActivityDetector> inner)
    : m_inner(std::move(inner))
    , m_prefill_frames(frames_in(450ms, m_inner->frame_size()))
    , m_hangover_frames(m_prefill_frames)
    , m_onset_frames(frames_in(60ms, m_inner->frame_size()))
{
}

Result<VadFrame> SmoothedVad::push_frame(std::span<float const> frame)
{
    // The buffer grows to one frame more than the prefill, the newest included.
    if (m_recent.size() > m_prefill_frames) {
        // The oldest frame's memory serves the new one.
        m_recent.push_back(std::move(m_recent.front()));
        m_recent.pop_front();
    } else {
        m_recent.emplace_back();
    }
    auto& newest = m_recent.back();
    newest.samples.assign(frame.begin(), frame.end());
    // A reused frame still carries its old marks.
    newest.emitted = newest.voiced = false;

    auto const voiced = m_inner->is_voice(frame);
    if (!voiced) {
        // The caller keeps a frame that can't be judged. What lies before it would come out of order from now on.
        for (auto& buffered : m_recent)
            buffered.emitted = true;
        return std::unexpected(voiced.error());
    }
    newest.voiced = *voiced;

    if (m_in_speech) {
        // With a hangover of 2, two unvoiced frames still go out and the third ends speech. That
        // third one stays unemitted, so the next beginning can include it.
        if (*voiced)
            m_hangover_counter = m_hangover_frames;
        else if (m_hangover_counter > 0)
            --m_hangover_counter;
        else
            m_in_speech = false;
        newest.emitted = m_in_speech;
        return m_in_speech ? VadFrame { true, frame } : VadFrame {};
    }
    // One unvoiced frame starts the count again. Frames held back meanwhile stay in m_recent and
    // go out together once speech begins.
    m_onset_counter = *voiced ? m_onset_counter + 1 : 0;
    if (m_onset_counter < m_onset_frames)
        return VadFrame {};
    m_in_speech = true;
    m_hangover_counter = m_hangover_frames;
    m_onset_counter = 0;
    m_speech.clear();
    for (auto& buffered : m_recent)
        if (!std::exchange(buffered.emitted, true))
            m_speech.insert(m_speech.end(), buffered.samples.begin(), buffered.samples.end());
    return VadFrame { true, m_speech };
}

std::optional<VadDebugState> SmoothedVad::debug_state() const
{
    VadDebugState state { 0, 0, m_onset_counter, m_hangover_counter, m_in_speech };
    // Counts back from the newest frame to the last one that was emitted.
    for (auto frame = m_recent.rbegin(); frame != m_recent.rend() && !frame->emitted; ++frame) {
        ++state.withheld_frames;
        state.withheld_voiced_frames += frame->voiced;
    }
    return state;
}

void SmoothedVad::reset()
{
    m_inner->reset();
    m_recent.clear();
    m_speech.clear();
    // The hangover length is a setting and stays; only the counters start again.
    m_hangover_counter = m_onset_counter = 0;
    m_in_speech = false;
}

Result<RecordingVad> build_recording_vad(VadBackend backend, CreateVadBackend const& create)
{
    auto usual = create(backend);
    if (!usual)
        return std::unexpected(std::move(usual.error()));
    // Two instances, because each hears a different signal and may carry state from frame to
    // frame.
    auto keen = create(backend);
    if (!keen)
        return std::unexpected(std::move(keen.error()));
    // Must be read before the detector is moved away below.
    auto const frame_size = (*usual)->frame_size();
    log_info("tarvo_app_lib::managers::audio", "Initialized {} VAD backend ({} samples/frame)", log_text(backend),
        frame_size);
    return RecordingVad {
        std::make_unique<SmoothedVad>(std::make_unique<KeenVad>(std::move(*usual), std::move(*keen))),
        frames_in(450ms, frame_size),
        frames_in(1650ms, frame_size),
    };
}

}
