#pragma once
#include "src/voice_activity/voice_activity.h"

#include <deque>
#include <functional>
#include <optional>

// Many speech models take half a minute of audio and no more. Longer recordings are cut in the middle of pauses. All
// positions are counted in samples at 16 kHz, from the recording's beginning.
namespace sorvek {

// Cuts a recording while it comes in, however long it gets.
//
//     ChunkPlanner planner { [] { return create_vad_backend(VadBackend::Silero); } };
//     for (auto const samples : recording) {
//         planner.push(samples);
//         while (auto const chunk = planner.next())
//             transcribe(*chunk);
//     }
//     planner.finish();
//     while (auto const chunk = planner.next())
//         transcribe(*chunk);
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

    void push(std::span<float const> samples);
    // No more comes: the chunks hold all of it. What is pushed later begins another recording.
    void finish();
    // The next chunk, once it is settled where that ends.
    std::optional<std::vector<float>> next();
    // How much belongs to no settled chunk yet. It grows as long as nobody speaks.
    std::size_t pending() const { return m_audio.size() - m_planned; }
    bool is_empty() const { return m_taken == m_audio.size(); } // next() has given all that was pushed.

private:
    void plan(bool is_all);
    std::vector<std::size_t> choose_cuts(std::span<float const> pending, bool is_all);
    Result<std::size_t> analyse_speech(std::span<float const> pending, bool is_all);

    CreateDetector m_create_detector;
    std::unique_ptr<FrameVad> m_detector;
    std::vector<float> m_probabilities; // of speech, for each frame since the recording's beginning
    bool m_vad_failed = false;          // From then on nothing is cut.

    std::vector<float> m_audio;
    std::size_t m_taken = 0;           // of it, by next()
    std::size_t m_planned = 0;         // of it, as chunks
    std::deque<std::size_t> m_lengths; // of the chunks between the two
    std::size_t m_begin = 0;           // of what is pending, since the recording's beginning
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
