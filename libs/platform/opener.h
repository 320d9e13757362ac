#pragma once
#include "libs/base/error.h"
#include "libs/base/text.h"

#include <filesystem>

namespace sorvek {

// Opens things in the user's own applications. A desktop's shell manages it; there is none without a desktop.
class Opener {
public:
    virtual ~Opener() = default;
    // A folder in the file manager. Fails with NotFound if it isn't there.
    virtual Result<> open_folder(std::filesystem::path const&) = 0;
    // A web page, a mail to somebody or a telephone call. Refuses any other address: pages must not start programs.
    Result<> open_link(std::string const& address)
    {
        auto const lower = to_ascii_lower(address);
        for (auto const* const scheme : { "mailto:", "tel:", "http://", "https://" })
            if (lower.starts_with(scheme))
                return open_address(address);
        return fail("Not allowed to open this address");
    }

private:
    virtual Result<> open_address(std::string const&) = 0;
};

}
