#pragma once
#include <string>
#include <string_view>

namespace sorvek {

// Whether the engine has code for the models of a family, which is what their files name as `general.architecture`.
// Known without loading the engine, so that nobody fetches gigabytes in vain.
bool can_run_family(std::string_view architecture);
// What the user gets to read about a file that it can't run. One of Whisper's has its weights in another form.
std::string unsupported_family_text(std::string_view architecture);

}
