#include "libs/voice/gaussian_noise.h"

#include <cmath>
#include <numbers>

namespace sorvek {

std::vector<float> gaussian_noise(std::size_t count, std::uint64_t seed)
{
    // SplitMix64 gives the uniform numbers, Box and Muller's method makes two of ours from two of them.
    constexpr std::uint64_t step = 0x9e3779b97f4a7c15;
    auto state = seed ^ step;
    auto const uniform = [&] {
        auto z = state += step;
        z = (z ^ z >> 30) * 0xbf58476d1ce4e5b9;
        z = (z ^ z >> 27) * 0x94d049bb133111eb;
        return std::ldexp(static_cast<double>((z ^ z >> 31) >> 11), -53);
    };
    std::vector<float> noise;
    noise.reserve(count + 1);
    while (noise.size() < count) {
        auto const radius = std::sqrt(-2 * std::log(1 - uniform()));
        auto const angle = 2 * std::numbers::pi * uniform();
        noise.push_back(static_cast<float>(radius * std::cos(angle)));
        noise.push_back(static_cast<float>(radius * std::sin(angle)));
    }
    noise.resize(count);
    return noise;
}

}
