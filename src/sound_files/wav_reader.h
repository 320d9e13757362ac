#pragma once
#include "libs/base/error.h"
#include "libs/base/file.h"

#include <cstdint>
#include <filesystem>
#include <limits>
#include <vector>

namespace sorvek {

struct WavFormat {
    std::uint32_t sample_rate = 0;
    std::uint16_t channels = 0;
    std::uint16_t bits_per_sample = 0;
    bool is_float = false;
    bool operator==(WavFormat const&) const = default;
};
// What WavWriter writes: every recording, unless somebody has edited it elsewhere.
inline constexpr WavFormat recording_format { 16000, 1, 16, false };

// Reads a WAV file from its beginning to its end, once: a pipe will do.
//
//     auto wav = WavReader::open("speech.wav");
//     if (wav && wav->format().sample_rate == 16000) auto samples = wav->read_16_bit();
//
// Error messages are for the user, without the path.
class WavReader {
public:
    // Reads up to the first sample.
    static Result<WavReader> open(std::filesystem::path const&);

    WavFormat const& format() const { return m_format; }
    // As the header claims, of all channels together.
    std::size_t sample_count() const { return m_data_length / (m_format.bits_per_sample / 8); }
    // The next samples of a file with 16-bit integers, from -1 to 1: all that are left, or fewer at a time. Memory
    // grows with what the file holds, not with what its header claims.
    Result<std::vector<float>> read_16_bit(std::size_t most = std::numeric_limits<std::size_t>::max());

private:
    explicit WavReader(FileDescriptor file)
        : m_file(std::move(file))
    {
    }
    Result<> read_header();
    Result<> read_format(std::uint32_t length);
    Result<> read(void* into, std::size_t size);
    Result<> skip(std::uint64_t size);
    template<typename T>
    Result<T> read_value();

    FileDescriptor m_file;
    WavFormat m_format;
    std::uint32_t m_data_length = 0;
    std::uint32_t m_bytes_read = 0; // of the data
};

}
