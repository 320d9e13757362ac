#pragma once
#include "libs/base/error.h"

#include <filesystem>

namespace sorvek {

// Gives the user's recordings addresses from which the pages can play them. A desktop's shell manages it.
class PlayableFiles {
public:
    virtual ~PlayableFiles() = default;
    // Valid until the program ends. Fails with NotFound for whatever pages must not read. Any thread.
    virtual Result<std::string> address(std::filesystem::path const&) = 0;
};

}
