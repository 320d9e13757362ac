#include "src/engine_supervisor/frames.h"

#include "libs/base/speech.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>

#include <fmt/format.h>
#include <sys/uio.h>
#include <unistd.h>

namespace sorvek {

static_assert(std::endian::native == std::endian::little, "lengths and samples travel as they lie in memory");

namespace {
    constexpr std::size_t bytes_a_minute = sizeof(float) * speech_rate * 60;

    void append_length(std::string& head, std::size_t length)
    {
        auto const value = static_cast<std::uint32_t>(length);
        head.append(reinterpret_cast<char const*>(&value), sizeof value);
    }

    Result<> check_length(std::size_t length)
    {
        if (length > frame_section_limit)
            return fail(Error::Kind::Malformed, fmt::format("frame section too large: {}", length));
        return {};
    }
}

Result<Frame> encode_frame(std::string_view json, SharedSamples samples)
{
    if (auto const fits = check_length(json.size()); !fits)
        return std::unexpected(fits.error());
    auto const pcm_length = samples ? samples->size() * sizeof(float) : 0;
    if (pcm_length > frame_section_limit)
        return fail(Error::Kind::Malformed,
            fmt::format("audio too long for one transcription: {} minutes (limit {} minutes)",
                pcm_length / bytes_a_minute, frame_section_limit / bytes_a_minute));
    Frame frame { .head = {}, .samples = std::move(samples) };
    frame.head.reserve(json.size() + 2 * sizeof(std::uint32_t));
    append_length(frame.head, json.size());
    frame.head += json;
    append_length(frame.head, pcm_length);
    return frame;
}

Result<> write_frame(int fd, Frame const& frame)
{
    iovec parts[2] = {
        { const_cast<char*>(frame.head.data()), frame.head.size() },
        { frame.samples ? const_cast<float*>(frame.samples->data()) : nullptr,
            frame.samples ? frame.samples->size() * sizeof(float) : 0 },
    };
    for (;;) {
        auto const first = std::ranges::find_if(parts, [](iovec const& part) { return part.iov_len > 0; });
        if (first == std::end(parts))
            return {};
        auto written = writev(fd, first, static_cast<int>(std::end(parts) - first));
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return fail(Error::Kind::Unavailable, system_error_text(errno));
        if (written == 0)
            return fail(Error::Kind::Unavailable, "failed to write whole buffer");
        for (auto part = first; written > 0; ++part) {
            auto const taken = std::min(static_cast<std::size_t>(written), part->iov_len);
            part->iov_base = static_cast<char*>(part->iov_base) + taken;
            part->iov_len -= taken;
            written -= static_cast<ssize_t>(taken);
        }
    }
}

Result<std::size_t> FrameReader::read_some(char* into, std::size_t size)
{
    for (;;) {
        auto const count = ::read(m_fd, into, size);
        if (count >= 0)
            return static_cast<std::size_t>(count);
        if (errno != EINTR)
            return fail(Error::Kind::Unavailable, system_error_text(errno));
    }
}

Result<> FrameReader::read_exactly(char* into, std::size_t size)
{
    while (size > 0) {
        if (m_begin == m_end && size < buffer_size) {
            auto const count = read_some(m_buffer.get(), buffer_size);
            if (!count)
                return std::unexpected(count.error());
            m_begin = 0;
            m_end = *count;
        }
        std::size_t taken = 0;
        if (m_begin < m_end) {
            taken = std::min(size, m_end - m_begin);
            std::memcpy(into, m_buffer.get() + m_begin, taken);
            m_begin += taken;
        } else if (size >= buffer_size) { // Straight to where it belongs: through the buffer takes twice as long.
            auto const count = read_some(into, size);
            if (!count)
                return std::unexpected(count.error());
            taken = *count;
        }
        if (taken == 0)
            return fail(Error::Kind::Closed, "failed to fill whole buffer");
        into += taken;
        size -= taken;
    }
    return {};
}

Result<std::optional<FrameReader::Section>> FrameReader::read_json_section()
{
    std::uint32_t length = 0;
    auto const bytes = reinterpret_cast<char*>(&length);
    if (m_begin == m_end) {
        auto const count = read_some(m_buffer.get(), buffer_size);
        if (!count)
            return std::unexpected(count.error());
        if (*count == 0)
            return std::nullopt; // between two frames: the orderly end
        m_begin = 0;
        m_end = *count;
    }
    if (auto const read = read_exactly(bytes, sizeof length); !read)
        return read.error().kind == Error::Kind::Closed ? fail(Error::Kind::Closed, "unexpected end of file")
                                                        : std::unexpected(read.error());
    if (auto const fits = check_length(length); !fits)
        return std::unexpected(fits.error());
    // Not cleared: memory then grows with the bytes that come, not with the length that was claimed.
    Section section { std::make_unique_for_overwrite<char[]>(length), length };
    if (auto const read = read_exactly(section.bytes.get(), length); !read)
        return std::unexpected(read.error());
    return section;
}

Result<ReceivedSamples> FrameReader::read_samples()
{
    std::uint32_t length = 0;
    if (auto const read = read_exactly(reinterpret_cast<char*>(&length), sizeof length); !read)
        return std::unexpected(read.error());
    if (auto const fits = check_length(length); !fits)
        return std::unexpected(fits.error());
    auto const count = length / sizeof(float);
    auto samples = std::make_unique_for_overwrite<float[]>(count + 1); // room for what no whole sample fills
    if (auto const read = read_exactly(reinterpret_cast<char*>(samples.get()), length); !read)
        return std::unexpected(read.error());
    if (length % sizeof(float) != 0)
        return fail(Error::Kind::Malformed, "PCM section is not a whole number of f32s");
    return ReceivedSamples { std::move(samples), count };
}

}
