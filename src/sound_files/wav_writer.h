#pragma once
#include "libs/base/file.h"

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

// The same for a recording that comes in blocks.
//
//     auto wav = WavWriter::create(path);
//     while (…) wav->write(samples);
//     wav->finish();
class WavWriter {
public:
    static Result<WavWriter> create(std::filesystem::path const&, ExistingFile = ExistingFile::Replace);
    // After a failure, sample_count() says how many are there, and the next ones follow behind them.
    Result<> write(std::span<float const> samples);
    Result<> finish();     // Until then the file claims to be empty.
    Result<> sync() const; // Waits until the disk has it.
    std::uint64_t sample_count() const { return m_sample_count; }

private:
    explicit WavWriter(FileDescriptor file)
        : m_file(std::move(file))
    {
    }

    FileDescriptor m_file;
    std::uint64_t m_sample_count = 0;
};

// Makes a recording of what was written before the program was killed. The number of its samples; a file that is no
// such piece stays as it is.
Result<std::uint64_t> complete_wav_16k_mono(std::filesystem::path const&);

}
