#include "src/start/portable.h"

#include "libs/base/file.h"
#include "libs/base/text.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>

#include <fmt/format.h>

namespace sorvek {

namespace {
    constexpr std::string_view magic = "Tarvo Portable Mode";

    void say(std::string const& line) { std::fputs(("[portable] " + line + "\n").c_str(), stderr); }
}

std::optional<std::filesystem::path> detect_portable_mode(std::filesystem::path const& program_folder)
{
    if (program_folder.empty())
        return {};
    auto const marker = program_folder / "portable";
    auto const data = program_folder / "Data";
    std::error_code error;
    auto const content = read_file(marker);
    if (!content || !is_valid_utf8(*content) || !trim(*content).starts_with(magic)) {
        if (!exists(marker, error) || !exists(data, error))
            return {};
        say("upgrading legacy empty marker to magic string");
        std::ofstream { marker, std::ios::trunc } << magic;
    }
    if (!enter_portable_mode(data))
        return {};
    return data;
}

bool enter_portable_mode(std::filesystem::path const& data)
{
    std::error_code error;
    if (!exists(data, error) && !create_directories(data, error))
        return false;
    auto const hugging_face = data / "huggingface";
    setenv("HF_HOME", hugging_face.c_str(), 1);
    say(fmt::format("data dir: {}", data.string()));
    say(fmt::format("Hugging Face home: {}", hugging_face.string()));
    return true;
}

}
