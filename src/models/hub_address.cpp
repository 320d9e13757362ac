#include "src/models/hub_address.h"

#include <cstdlib>

#include <fmt/format.h>

namespace sorvek {

namespace {

    std::string address_from(char const* variable, std::string_view otherwise)
    {
        auto const* const value = std::getenv(variable);
        std::string address { value && *value ? value : otherwise };
        while (address.ends_with('/'))
            address.pop_back();
        return address;
    }

    // The names of files and folders as a path within an address.
    std::string escaped(std::string_view path)
    {
        constexpr std::string_view plain = "-._~/+@=,";
        std::string result;
        for (auto const c : path) {
            auto const is_plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9')
                || plain.find(c) != plain.npos;
            result += is_plain ? std::string(1, c) : fmt::format("%{:02X}", static_cast<unsigned char>(c));
        }
        return result;
    }

}

std::string const& hub_address()
{
    static auto const address = address_from("HF_ENDPOINT", public_hub_address);
    return address;
}

std::string const& direct_download_address()
{
    static auto const address = address_from("SORVEK_DOWNLOAD_URL", "https://download.sorvek.invalid/models");
    return address;
}

std::string hub_file_url(std::string_view repo_id, std::string_view revision, std::string_view path)
{
    return hub_address() + "/" + hub_file_path(repo_id, revision, path);
}

std::string hub_file_path(std::string_view repo_id, std::string_view revision, std::string_view path)
{
    return fmt::format("{}/resolve/{}/{}", escaped(repo_id), escaped(revision), escaped(path));
}

}
