#include "src/recording/lent_detector.h"

#include "libs/base/log.h"

namespace sorvek {

Result<> LentDetector::prepare(VadBackend backend)
{
    std::lock_guard const lock { m_mutex };
    return m_is_lent ? Result<> {} : prepare_locked(backend);
}

Result<> LentDetector::prepare_locked(VadBackend backend)
{
    if (m_detector)
        return {};
    auto made = build_recording_vad(backend, m_create);
    if (!made)
        return std::unexpected(std::move(made.error()));
    m_detector = std::move(*made);
    return {};
}

Result<RecordingVad> LentDetector::lend(VadBackend backend)
{
    std::lock_guard const lock { m_mutex };
    if (m_is_lent)
        log_warn("tarvo_app_lib::managers::audio", "The last recording did not return its VAD detector; reloading it");
    if (auto const ready = prepare_locked(backend); !ready)
        return std::unexpected(ready.error());
    m_is_lent = true;
    return *std::exchange(m_detector, std::nullopt);
}

void LentDetector::bring_back(std::optional<RecordingVad> detector)
{
    std::lock_guard const lock { m_mutex };
    if (std::exchange(m_is_lent, false))
        m_detector = std::move(detector);
}

void LentDetector::replace(RecordingVad detector)
{
    std::lock_guard const lock { m_mutex };
    m_is_lent = false;
    m_detector = std::move(detector);
}

}
