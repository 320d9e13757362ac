#pragma once
#include <string_view>

namespace sorvek {

// catalog.json, as it was when the program was built.
std::string_view catalog_text();

}
