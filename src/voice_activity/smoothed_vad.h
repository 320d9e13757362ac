#pragma once
#include "src/voice_activity/voice_activity.h"

#include <deque>
#include <functional>

namespace sorvek {

// Makes whole utterances of a detector's single decisions: speech begins with a few voiced frames in a row, includes
// the 450 ms before them, and goes on for the hangover after the last one. No frame is handed out twice.
class SmoothedVad : public VoiceActivityDetector {
public:
    explicit SmoothedVad(std::unique_ptr<VoiceActivityDetector> inner);

    Result<VadFrame> push_frame(std::span<float const> frame) override;
    std::size_t frame_size() const override { return m_inner->frame_size(); }
    void set_hangover_frames(std::size_t frames) override { m_hangover_frames = frames; }
    std::optional<VadDebugState> debug_state() const override;
    void reset() override;

private:
    struct Frame {
        std::vector<float> samples;
        bool emitted = false;
        bool voiced = false;
    };

    std::unique_ptr<VoiceActivityDetector> m_inner;
    std::deque<Frame> m_recent;
    std::vector<float> m_speech; // what the beginning of speech hands out
    std::size_t m_prefill_frames;
    std::size_t m_hangover_frames;
    std::size_t m_onset_frames;
    std::size_t m_hangover_counter = 0;
    std::size_t m_onset_counter = 0;
    bool m_in_speech = false;
};

// The detector of all recordings, with the two lengths of silence that a recording may keep after speech.
struct RecordingVad {
    std::unique_ptr<VoiceActivityDetector> detector;
    std::size_t hangover_frames;      // 450 ms
    std::size_t long_hangover_frames; // 1650 ms: live text needs more context
};

using CreateVadBackend = std::function<Result<std::unique_ptr<FrameVad>>(VadBackend)>;
Result<RecordingVad> build_recording_vad(VadBackend, CreateVadBackend const&);

}
