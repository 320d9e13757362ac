#pragma once
#include "libs/platform/opener.h"

#include <map>
#include <optional>
#include <string>

namespace sorvek {

// Main thread.
class GtkOpener : public Opener {
public:
    // What it opens gets these environment variables in place of our own values, or lacks them.
    explicit GtkOpener(std::map<std::string, std::optional<std::string>> variables)
        : m_variables(std::move(variables))
    {
    }
    Result<> open_folder(std::filesystem::path const&) override;

private:
    Result<> open_address(std::string const&) override;

    std::map<std::string, std::optional<std::string>> const m_variables;
};

}
