#pragma once
#include <algorithm>
#include <cstdint>

namespace sorvek {

// The nearest value of `language_detection_window_secs` that counts, whatever is set.
constexpr std::uint32_t allowed_language_detection_window(std::uint32_t secs) { return std::clamp(secs, 2U, 30U); }

}
