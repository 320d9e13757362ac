#pragma once
#include "src/voice_activity/smoothed_vad.h"

#include <mutex>

namespace sorvek {

// The detector that tells speech from silence in recordings. Making one takes a moment, on a busy machine a second. So
// each recording borrows it from here and brings it back.
//
//     LentDetector detector { create_vad_backend };
//     auto vad = detector.lend(settings.vad_backend);
//     …
//     detector.bring_back(std::move(*vad));
//
// Any thread. Each call blocks while a detector is made.
class LentDetector {
public:
    explicit LentDetector(CreateVadBackend create)
        : m_create(std::move(create))
    {
    }

    Result<> prepare(VadBackend); // Nothing is to do while it is lent.
    Result<RecordingVad> lend(VadBackend);
    void bring_back(std::optional<RecordingVad>); // none: it is lost
    void replace(RecordingVad);                   // One that is still lent is of no use any more.

private:
    Result<> prepare_locked(VadBackend);

    CreateVadBackend const m_create;
    std::mutex m_mutex;
    std::optional<RecordingVad> m_detector;
    bool m_is_lent = false;
};

}
