#pragma once
#include "src/voice_activity/voice_activity.h"

#include <functional>

// Many speech models take half a minute of audio and no more. Longer recordings are cut in the middle of pauses. All
// positions are counted in samples at 16 kHz, from the recording's beginning.
namespace sorvek {

// Decides where to cut. The audio stays with the caller:
//
//     ChunkPlanner planner { [] { return create_vad_backend(VadBackend::Silero); } };
//     for (auto const length : planner.finish(recording)) {
//         transcribe(recording.first(length));
//         recording = recording.subspan(length);
//     }
//
// One thread at a time.
class ChunkPlanner {
public:
    using CreateDetector = std::move_only_function<Result<std::unique_ptr<FrameVad>>()>;
    // The detector is made when it is needed: never for 40 seconds or less.
    explicit ChunkPlanner(CreateDetector create_detector)
        : m_create_detector(std::move(create_detector))
    {
    }

    // `pending` is the audio that belongs to no chunk yet: what the last call left, and what came since. Returns the
    // lengths of the chunks that it begins with, as far as they are settled.
    std::vector<std::size_t> push(std::span<float const> pending) { return plan(pending, false); }
    // The same when no more comes: the chunks hold all of it.
    std::vector<std::size_t> finish(std::span<float const> pending) { return plan(pending, true); }

private:
    std::vector<std::size_t> plan(std::span<float const> pending, bool is_all);
    std::vector<std::size_t> choose_cuts(std::span<float const> pending, bool is_all);
    Result<std::size_t> analyse_speech(std::span<float const> pending, bool is_all);

    CreateDetector m_create_detector;
    std::unique_ptr<FrameVad> m_detector;
    std::vector<float> m_probabilities; // of speech, for each frame since the recording's beginning
    std::size_t m_begin = 0;            // of `pending`
    bool m_vad_failed = false;          // From then on nothing is cut.
};

// ---- The steps behind it ----

struct SpeechSegment {
    std::size_t start;
    std::size_t end;
    bool operator==(SpeechSegment const&) const = default;
};
// From the probability of speech in each frame before `end`. Segments have a little of the silence around them.
std::vector<SpeechSegment> speech_segments(
    std::span<float const> probabilities, std::size_t frame_size, std::size_t end);

struct SpeechPause {
    std::size_t mid;
    double seconds;
};
std::vector<SpeechPause> speech_pauses(std::span<SpeechSegment const>, std::size_t end);

// Where to cut the audio from `begin` to `end` until no more than `rest` is left. No chunk is longer than 40 seconds.
std::vector<std::size_t> choose_cut_points(
    std::span<SpeechPause const>, std::size_t begin, std::size_t end, std::size_t rest);

}
