#pragma once
#include <cstddef>
#include <span>
#include <vector>

namespace ostrel {

inline constexpr std::size_t sample_rate = 16000;
inline constexpr std::size_t loudness_frame = sample_rate / 50; // 20 ms

// The power of each whole frame of 20 ms; samples are within -1 and 1.
std::vector<float> frame_powers(std::span<float const> samples);

// What to multiply speech with so that its louder half has the level that the recogniser was trained at. Speech that is
// 40 dB too quiet has four times the errors. 0 for silence.
float speech_gain(std::span<float const> powers);

// Where to cut a recording into parts that can be transcribed side by side: in the middle of pauses of at least 300 ms,
// and nowhere else. Gives the first sample of each part. Without pauses there is one part, however long.
std::vector<std::size_t> part_starts(std::span<float const> powers, std::size_t n_parallel);

// Levels speech that is still coming in, where the loudest is yet to come.
class LiveLevel {
public:
    // The gain for the next frame of 20 ms.
    float next_gain(float frame_power);

private:
    float m_level_db = -26; // an ordinary microphone's, until it is known better
    int m_n_frames = 0;
};

}
