#include "src/sound_files/wav_reader.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <unistd.h>

namespace sorvek {

namespace {
    using Tag = std::array<char, 4>;
    constexpr Tag riff { 'R', 'I', 'F', 'F' }, wave { 'W', 'A', 'V', 'E' }, fmt_chunk { 'f', 'm', 't', ' ' },
        data_chunk { 'd', 'a', 't', 'a' };

    enum FormatTag : std::uint16_t { pcm = 1, ieee_float = 3, extensible = 0xFFFE };

    struct FormatChunk {
        std::uint16_t tag;
        std::uint16_t channels;
        std::uint32_t sample_rate;
        std::uint32_t bytes_per_second;
        std::uint16_t bytes_per_frame;
        std::uint16_t bits_per_sample;
    };
    static_assert(sizeof(FormatChunk) == 16);

    struct Extension {
        std::uint16_t length;
        std::uint16_t valid_bits;
        std::uint32_t channel_mask;
        std::uint16_t tag; // the beginning of the sub-format's identifier
        std::array<char, 14> rest;
    };
    static_assert(sizeof(Extension) == 24);

    std::unexpected<Error> ill_formed(char const* reason)
    {
        return fail(Error::Kind::Malformed, std::string { "Ill-formed WAVE file: " } + reason);
    }
}

Result<WavReader> WavReader::open(std::filesystem::path const& path)
{
    FileDescriptor file { ::open(path.c_str(), O_RDONLY | O_CLOEXEC) };
    if (!file)
        return fail(Error::Kind::Unavailable, system_error_text(errno));
    WavReader reader { std::move(file) };
    if (auto const read = reader.read_header(); !read)
        return std::unexpected(read.error());
    return reader;
}

Result<> WavReader::read(void* into, std::size_t size)
{
    for (auto place = static_cast<char*>(into); size > 0;) {
        auto const count = ::read(m_file.get(), place, size);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            return fail(Error::Kind::Unavailable, system_error_text(errno));
        if (count == 0)
            return fail(Error::Kind::Malformed, "Failed to read enough bytes.");
        place += count;
        size -= static_cast<std::size_t>(count);
    }
    return {};
}

template<typename T>
Result<T> WavReader::read_value()
{
    T value;
    if (auto const done = read(&value, sizeof value); !done)
        return std::unexpected(done.error());
    return value;
}

Result<> WavReader::skip(std::uint64_t size)
{
    char buffer[4096];
    while (size > 0) {
        auto const part = std::min<std::uint64_t>(size, sizeof buffer);
        if (auto const done = read(buffer, part); !done)
            return done;
        size -= part;
    }
    return {};
}

Result<> WavReader::read_header()
{
    auto const is_riff = read_value<Tag>();
    if (!is_riff)
        return std::unexpected(is_riff.error());
    if (*is_riff != riff)
        return ill_formed("no RIFF tag found");
    if (auto const skipped = skip(4); !skipped) // The file's length: writers that stream don't know it.
        return skipped;
    auto const is_wave = read_value<Tag>();
    if (!is_wave)
        return std::unexpected(is_wave.error());
    if (*is_wave != wave)
        return ill_formed("no WAVE tag found");

    for (;;) {
        auto const kind = read_value<Tag>();
        if (!kind)
            return std::unexpected(kind.error());
        auto const length = read_value<std::uint32_t>();
        if (!length)
            return std::unexpected(length.error());
        if (*kind == fmt_chunk) {
            if (auto const understood = read_format(*length); !understood)
                return understood;
        } else if (*kind == data_chunk) {
            if (m_format.channels == 0)
                return ill_formed("missing fmt chunk");
            if (*length % (m_format.bits_per_sample / 8) != 0)
                return ill_formed("data chunk length is not a multiple of sample size");
            m_data_length = *length;
            return {};
        } else if (auto const skipped = skip(std::uint64_t { *length } + *length % 2); !skipped) {
            return skipped;
        }
    }
}

Result<> WavReader::read_format(std::uint32_t length)
{
    if (length < sizeof(FormatChunk))
        return ill_formed("invalid fmt chunk size");
    auto const chunk = read_value<FormatChunk>();
    if (!chunk)
        return std::unexpected(chunk.error());
    length -= sizeof(FormatChunk);
    if (chunk->channels == 0)
        return ill_formed("file contains zero channels");
    if (chunk->bits_per_sample == 0)
        return ill_formed("bits per sample is 0");
    if (chunk->bits_per_sample % 8 != 0)
        return ill_formed("bits per sample is not a multiple of 8");
    if (chunk->bytes_per_frame % chunk->channels != 0
        || chunk->bytes_per_second != std::uint64_t { chunk->sample_rate } * chunk->bytes_per_frame)
        return ill_formed("inconsistent fmt chunk");
    if (chunk->bits_per_sample > chunk->bytes_per_frame / chunk->channels * 8)
        return ill_formed("sample bits exceeds size of sample");

    auto tag = chunk->tag;
    if (tag == extensible) {
        if (length < sizeof(Extension))
            return ill_formed("invalid fmt chunk size");
        auto const extension = read_value<Extension>();
        if (!extension)
            return std::unexpected(extension.error());
        length -= sizeof(Extension);
        tag = extension->tag;
    }
    if (tag != pcm && tag != ieee_float)
        return fail(Error::Kind::Malformed, "The wave format of the file is not supported.");
    m_format = { chunk->sample_rate, chunk->channels, chunk->bits_per_sample, tag == ieee_float };
    return skip(std::uint64_t { length } + length % 2);
}

Result<std::vector<float>> WavReader::read_16_bit(std::size_t most)
{
    std::vector<float> samples;
    std::array<std::int16_t, 32768> block;
    for (auto left = std::min(most, (m_data_length - m_bytes_read) / sizeof(std::int16_t)); left > 0;) {
        auto const count = std::min(left, block.size());
        if (auto const done = read(block.data(), count * sizeof(std::int16_t)); !done)
            return std::unexpected(done.error());
        for (std::size_t i = 0; i < count; ++i)
            samples.push_back(static_cast<float>(block[i]) / 32767.0f);
        left -= count;
        m_bytes_read += static_cast<std::uint32_t>(count * sizeof(std::int16_t));
    }
    return samples;
}

}
