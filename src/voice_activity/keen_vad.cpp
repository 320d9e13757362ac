/*
 * Asks both detectors about each frame, the second one about a copy amplified and clipped to ±1,
 * and passes on the original samples if either of them hears speech.
 */
#include "src/voice_activity/keen_vad.h"

#include <algorithm>

namespace sorvek {

Result<VadFrame> KeenVad::push_frame(std::span<float const> frame)
{
    m_louder.assign(frame.begin(), frame.end());
    for (auto& sample : m_louder)
        sample = std::clamp(sample * 30, -1.0F, 1.0F);
    auto const is_usual = m_usual->is_voice(frame);
    auto const is_quiet = m_keen->is_voice(m_louder); // Also then: it must not miss a frame.
    if (!is_usual || !is_quiet)
        return std::unexpected(is_usual ? is_quiet.error() : is_usual.error());
    return *is_usual || *is_quiet ? VadFrame { true, frame } : VadFrame {};
}

}
