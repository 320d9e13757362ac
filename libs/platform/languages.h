#pragma once
#include <string>
#include <vector>

namespace sorvek {

// The languages that the user wants programs to speak, the most wanted first, as tags such as "de-AT" or "sr-Latn-RS".
// Empty when the system names none. Reads the environment: call it once, before anything changes that.
std::vector<std::string> preferred_languages();

}
