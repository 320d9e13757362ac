#pragma once
#include <string_view>

namespace sorvek {

std::string_view program_version(); // "1.0.0"

}
