#pragma once
#include <array>
#include <string_view>

namespace sorvek {

// The voices that read aloud: five women's and five men's.
constexpr std::array<std::string_view, 10> voice_names { "F1", "F2", "F3", "F4", "F5", "M1", "M2", "M3", "M4", "M5" };

}
