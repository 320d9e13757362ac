#include "src/sound_files/wav_writer.h"

#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/base/speech.h"
#include "libs/base/text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cmath>
#include <cstring>

#include <fcntl.h>
#include <unistd.h>

namespace sorvek {

namespace {

    struct Header {
        std::array<char, 4> riff { 'R', 'I', 'F', 'F' };
        std::uint32_t riff_size = 0;
        std::array<char, 8> wave_format { 'W', 'A', 'V', 'E', 'f', 'm', 't', ' ' };
        std::uint32_t format_size = 16;
        std::uint16_t format_tag = 1; // integers
        std::uint16_t channels = 1;
        std::uint32_t rate = speech_rate;
        std::uint32_t bytes_per_second = speech_rate * sizeof(std::int16_t);
        std::uint16_t bytes_per_frame = sizeof(std::int16_t);
        std::uint16_t bits_per_sample = 16;
        std::array<char, 4> data { 'd', 'a', 't', 'a' };
        std::uint32_t data_size = 0;
    };
    static_assert(sizeof(Header) == 44 && std::endian::native == std::endian::little);
    constexpr auto after_riff_size = sizeof(Header) - 8;
    constexpr std::size_t most_samples = (UINT32_MAX - after_riff_size) / sizeof(std::int16_t);

    std::int16_t to_16_bit(float sample)
    {
        if (std::isnan(sample))
            return 0;
        return static_cast<std::int16_t>(std::clamp(sample * 32767.0F, -32768.0F, 32767.0F));
    }

    template<typename T>
    std::string_view bytes_of(std::span<T const> values)
    {
        return { reinterpret_cast<char const*>(values.data()), values.size_bytes() };
    }

    // The sizes come last: what breaks off before is an empty recording, not a damaged one.
    Result<> write_sizes(int file, Header& header, std::size_t sample_count)
    {
        header.data_size = static_cast<std::uint32_t>(sample_count * sizeof(std::int16_t));
        header.riff_size = after_riff_size + header.data_size;
        if (::lseek(file, 0, SEEK_SET) != 0)
            return fail(Error::Kind::Unavailable, system_error_text(errno));
        return write_all(file, bytes_of(std::span<Header const> { &header, 1 }));
    }
}

Result<WavWriter> WavWriter::create(std::filesystem::path const& path, ExistingFile existing_file)
{
    auto const existing_flag = existing_file == ExistingFile::Refuse ? O_EXCL : O_TRUNC;
    FileDescriptor file { ::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | existing_flag, 0644) };
    if (!file)
        return fail(errno == EEXIST ? Error::Kind::AlreadyExists : Error::Kind::Unavailable, system_error_text(errno));
    Header const header;
    if (auto const written = write_all(file.get(), bytes_of(std::span { &header, 1 })); !written) {
        std::error_code ignored;
        if (std::filesystem::is_regular_file(path, ignored)) // Never a device, such as /dev/full.
            ::unlink(path.c_str());
        return std::unexpected(written.error());
    }
    return WavWriter { std::move(file) };
}

Result<> WavWriter::write(std::span<float const> samples)
{
    if (samples.size() > most_samples - m_sample_count)
        return fail(system_error_text(EFBIG));
    std::array<std::int16_t, 4096> block;
    while (!samples.empty()) {
        auto const part = samples.first(std::min(samples.size(), block.size()));
        std::ranges::transform(part, block.begin(), to_16_bit);
        if (auto const written
            = write_all(m_file.get(), bytes_of(std::span<std::int16_t const> { block }.first(part.size())));
            !written) {
            // A part of the block may be there.
            ::lseek(m_file.get(), static_cast<off_t>(sizeof(Header) + m_sample_count * sizeof(std::int16_t)), SEEK_SET);
            return written;
        }
        m_sample_count += part.size();
        samples = samples.subspan(part.size());
    }
    return {};
}

Result<> WavWriter::finish()
{
    Header header;
    return write_sizes(m_file.get(), header, m_sample_count);
}

Result<> WavWriter::sync() const
{
    if (::fdatasync(m_file.get()) != 0)
        return fail(Error::Kind::Unavailable, system_error_text(errno));
    return {};
}

Result<> write_wav_16k_mono(
    std::filesystem::path const& path, std::span<float const> samples, ExistingFile existing_file)
{
    auto file = WavWriter::create(path, existing_file);
    if (!file)
        return std::unexpected(file.error());
    auto written = file->write(samples);
    if (written)
        written = file->finish();
    if (written)
        log_debug("tarvo_app_lib::audio_toolkit::audio::utils", "Saved WAV file: {}", sorvek::quoted(path.string()));
    return written;
}

Result<std::uint64_t> complete_wav_16k_mono(std::filesystem::path const& path)
{
    FileDescriptor const file { ::open(path.c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC) };
    if (!file)
        return fail(Error::Kind::Unavailable, system_error_text(errno));
    Header header;
    Header const unfinished;
    if (::read(file.get(), &header, sizeof(header)) != sizeof(header))
        return 0;
    auto const length = ::lseek(file.get(), 0, SEEK_END);
    auto const sample_count
        = std::min((static_cast<std::size_t>(length) - sizeof(header)) / sizeof(std::int16_t), most_samples);
    if (std::memcmp(&header, &unfinished, sizeof(header)) != 0)
        return header.data_size / sizeof(std::int16_t);
    if (auto const written = write_sizes(file.get(), header, sample_count); !written)
        return std::unexpected(written.error());
    return sample_count;
}

}
