#pragma once
#include <algorithm>
#include <array>
#include <bitset>
#include <cstdint>
#include <limits>
#include <mutex>
#include <span>

namespace sorvek {

// What the program itself has pressed lately. Its key hook may hear of that much later, and then asks with the time of
// the press. All times are the X server's, whose clock has 32 bits and goes round. Any thread.
class SimulatedKeys {
public:
    // These keys are about to be pressed, and released.
    void begin(std::span<std::uint8_t const> codes, std::uint32_t now)
    {
        std::lock_guard const lock { m_mutex };
        auto& chord = m_chords[++m_last % m_chords.size()];
        chord = { {}, now, std::numeric_limits<std::int32_t>::max() };
        for (auto const code : codes)
            chord.codes.set(code);
    }
    // They have been.
    void end(std::uint32_t now)
    {
        std::lock_guard const lock { m_mutex };
        auto& chord = m_chords[m_last % m_chords.size()];
        chord.duration = now - chord.from;
    }
    bool contains(std::uint8_t code, std::uint32_t time)
    {
        std::lock_guard const lock { m_mutex };
        return std::ranges::any_of(
            m_chords, [&](Chord const& chord) { return chord.codes[code] && time - chord.from <= chord.duration; });
    }

private:
    struct Chord {
        std::bitset<256> codes;
        std::uint32_t from;
        std::uint32_t duration;
    };
    std::mutex m_mutex;
    std::array<Chord, 16> m_chords {};
    std::size_t m_last = 0;
};

}
