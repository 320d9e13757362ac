#pragma once
#include "libs/base/error.h"

#include <cstdint>
#include <filesystem>
#include <span>

namespace sorvek {

enum class ExistingFile {
    Replace,
    Refuse, // with AlreadyExists: the caller tries the next name
};

// Writes 16 kHz mono samples, from -1 to 1, as the 16-bit WAV file that every recording is. Blocks. The error is the
// system's own text; what was written by then stays on the disk.
Result<> write_wav_16k_mono(
    std::filesystem::path const&, std::span<float const> samples, ExistingFile = ExistingFile::Replace);

// Makes a recording of what was written before the program was killed. The number of its samples; a file that is no
// such piece stays as it is.
Result<std::uint64_t> complete_wav_16k_mono(std::filesystem::path const&);

}
