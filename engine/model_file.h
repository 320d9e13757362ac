#pragma once
#include "engine/gguf.h"
#include <filesystem>
#include <fstream>
#include <functional>
#include <span>

namespace ostrel {

// A model: one GGUF file that holds the files of the model as tensors, its "parts", with a checksum for each. The
// checksums are needed: the recogniser believes its files, and a flipped bit makes it crash, hang or hear other words.
class ModelFile {
public:
    static Result<ModelFile> open(std::filesystem::path const&);

    GgufHead const& head() const { return m_head; }

    std::string text(std::string_view key) const; // empty if there is none
    std::vector<std::string> texts(std::string_view key) const;
    bool flag(std::string_view key) const;           // off if there is none
    std::int64_t number(std::string_view key) const; // 0 if there is none

    // Gives the part's bytes to the reader, piece by piece. Only once this returns without a failure may they be used.
    Result<> read_part(std::string_view name, std::function<Result<>(std::span<char const>)> const& reader);
    Result<std::string> read_part(std::string_view name);

private:
    ModelFile() = default;
    std::ifstream m_file;
    std::uint64_t m_size = 0;
    GgufHead m_head;
};

// The metadata key of a part's CRC-32.
std::string checksum_key(std::string_view part);

}
