#pragma once
#include "libs/base/error.h"

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace sorvek {

enum class VadBackend;

// What a detector makes of a frame: speech with the samples to keep, or noise.
struct VadFrame {
    bool is_speech = false;
    // May begin with earlier frames. Valid until the detector's next call, and no longer than the frame itself.
    std::span<float const> samples {};
};

// For one log line at the end of a recording.
struct VadDebugState {
    std::size_t withheld_frames; // at the end of the recording
    std::size_t withheld_voiced_frames;
    std::size_t onset_counter;
    std::size_t hangover_counter;
    bool in_speech;
};

// Tells speech from noise in 16 kHz mono sound, frame after frame, in order. One thread at a time. A detector that
// failed can still be used.
class VoiceActivityDetector {
public:
    virtual ~VoiceActivityDetector() = default;
    // Exactly frame_size() samples, nominally between -1 and 1.
    virtual Result<VadFrame> push_frame(std::span<float const> frame) = 0;
    virtual std::size_t frame_size() const = 0;
    // push_frame, reduced to a yes or no.
    Result<bool> is_voice(std::span<float const> frame)
    {
        auto const result = push_frame(frame);
        if (!result)
            return std::unexpected(result.error());
        return result->is_speech;
    }
    // How long a smoothing detector goes on after speech. Others have no use for it.
    virtual void set_hangover_frames(std::size_t) { }
    virtual std::optional<VadDebugState> debug_state() const { return std::nullopt; }
    // As if it were new.
    virtual void reset() = 0;
};

// A detector that judges each frame by itself. For speech it returns the frame as it came.
class FrameVad : public VoiceActivityDetector {
public:
    // One probability of speech for each frame. `samples` are whole frames.
    virtual Result<std::vector<float>> speech_probabilities(std::span<float const> samples) = 0;
};

// Blocks while the detector's model loads. Should that fail, the log says so and another kind of detector serves:
// without one there is no dictation.
std::unique_ptr<FrameVad> create_vad_backend(VadBackend);

}
