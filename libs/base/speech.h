#pragma once
#include <cstddef>
#include <cstdint>

namespace sorvek {

// All that listens to speech takes one channel with so many samples a second.
constexpr std::uint32_t speech_rate = 16'000;

constexpr double speech_seconds(std::size_t samples) { return static_cast<double>(samples) / speech_rate; }

}
