#pragma once
#include <span>

namespace ostrel::whisper {

float power_db(std::span<float const> samples);

// Tells speech from silence by its loudness, while it comes in.
class VoiceLevel {
public:
    // Takes the power of the next 20 ms.
    bool is_voice(float power_db);
    // Lately.
    float loudest_db() const { return m_loudest_db; }
    float quietest_db() const { return m_quietest_db; }
    // So far all was about as loud. That tells nothing.
    bool is_steady() const { return m_loudest_db - m_quietest_db <= least_range; }

private:
    static constexpr float least_range = 12;
    float m_loudest_db = -200;
    float m_quietest_db = 0;
};

}
