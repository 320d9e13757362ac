#include "src/recording/lent_detector.h"

#include "libs/base/log.h"

namespace sorvek {

Result<> LentDetector::prepare(VadBackend backend)
{
    std::lock_guard const lock { m_mutex };
    return m_lent_frame_size ? Result<> {} : prepare_locked(backend);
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

Result<std::size_t> LentDetector::frame_size(VadBackend backend)
{
    std::lock_guard const lock { m_mutex };
    if (m_lent_frame_size)
        return *m_lent_frame_size;
    if (auto const ready = prepare_locked(backend); !ready)
        return std::unexpected(ready.error());
    return m_detector->detector->frame_size();
}

Result<RecordingVad> LentDetector::lend(VadBackend backend)
{
    std::lock_guard const lock { m_mutex };
    if (std::exchange(m_lent_frame_size, std::nullopt))
        log_warn("tarvo_app_lib::managers::audio", "The last recording did not return its VAD detector; reloading it");
    if (auto const ready = prepare_locked(backend); !ready)
        return std::unexpected(ready.error());
    m_lent_frame_size = m_detector->detector->frame_size();
    return *std::exchange(m_detector, std::nullopt);
}

std::optional<RecordingVad> LentDetector::put(std::optional<RecordingVad> detector)
{
    std::lock_guard const lock { m_mutex };
    m_lent_frame_size.reset();
    m_detector.swap(detector);
    return detector;
}

}
