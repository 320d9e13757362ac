#pragma once
#include <cstdint>
#include <vector>

namespace sorvek {

// The same numbers for the same seed, on every machine: a sentence always sounds the same.
std::vector<float> gaussian_noise(std::size_t count, std::uint64_t seed);

}
