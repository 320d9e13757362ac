#pragma once
#include "src/voice_activity/smoothed_vad.h"

#include <mutex>

namespace sorvek {

// The detector that tells speech from silence in recordings. Making one takes a moment, so each recording borrows it
// from here and brings it back.
//
//     LentDetector detector { create_vad_backend };
//     auto vad = detector.lend(settings.vad_backend);
//     …
//     detector.put(std::move(*vad));
//
// Any thread. What needs a detector blocks while it is made.
class LentDetector {
public:
    explicit LentDetector(CreateVadBackend create)
        : m_create(std::move(create))
    {
    }

    Result<> prepare(VadBackend);
    Result<std::size_t> frame_size(VadBackend); // also while it is lent
    Result<RecordingVad> lend(VadBackend);      // One that never came back is made anew.
    // Brings it back, or another one in its place; none: it is lost. Returns what was here.
    std::optional<RecordingVad> put(std::optional<RecordingVad>);

private:
    Result<> prepare_locked(VadBackend);

    CreateVadBackend const m_create;
    std::mutex m_mutex;
    std::optional<RecordingVad> m_detector;
    std::optional<std::size_t> m_lent_frame_size; // while it is lent
};

}
