#pragma once
#include "libs/platform/opener.h"

#include <vector>

namespace sorvek {

// Main thread.
class GtkOpener : public Opener {
public:
    // Those environment variables are for this program alone: what it opens doesn't inherit them.
    explicit GtkOpener(std::vector<std::string> own_variables)
        : m_own_variables(std::move(own_variables))
    {
    }
    Result<> open_folder(std::filesystem::path const&) override;

private:
    Result<> open_address(std::string const&) override;

    std::vector<std::string> const m_own_variables;
};

}
