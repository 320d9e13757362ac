#pragma once
#include "libs/base/error.h"

#include <filesystem>

namespace sorvek {

// Opens things in the user's own applications. A desktop's shell manages it; there is none without a desktop.
class Opener {
public:
    virtual ~Opener() = default;
    // A folder in the file manager. Fails with NotFound if it isn't there.
    virtual Result<> open_folder(std::filesystem::path const&) = 0;
};

}
