#pragma once
#include <optional>
#include <string>
#include <vector>

namespace sorvek {

struct SystemLanguages {
    std::vector<std::string> languages; // tags such as "de-AT", the most preferred first; may be empty
    std::optional<std::string> note;    // for the log: why these and no others
};

// The languages that the user prefers. Asked once for the whole process, which may happen on any thread.
SystemLanguages const& system_languages();

}
