#pragma once
#include "libs/base/error.h"
#include "libs/base/record.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// How messages travel through a worker's pipes. A frame is two sections, each a little-endian length of four bytes and
// that many bytes: a JSON message, then samples as 32-bit floats.
namespace sorvek {

using SharedSamples = std::shared_ptr<std::vector<float> const>;

constexpr std::uint32_t frame_section_limit = 0x40000000;

// A frame on its way out. The samples are shared: an hour of speech is held once, also while it is sent again.
struct Frame {
    std::string head; // up to and with the length of the second section
    SharedSamples samples;
};

// Fails when a section would be longer than the limit.
Result<Frame> encode_frame(std::string_view json, SharedSamples samples = {});
// Writes all of it. Blocks while the other side doesn't read.
Result<> write_frame(int fd, Frame const&);

// Samples as they arrived.
class ReceivedSamples {
public:
    ReceivedSamples() = default;
    ReceivedSamples(std::unique_ptr<float[]> samples, std::size_t count)
        : m_samples(std::move(samples))
        , m_count(count)
    {
    }
    std::span<float const> span() const { return { m_samples.get(), m_count }; }

private:
    std::unique_ptr<float[]> m_samples;
    std::size_t m_count = 0;
};

template<typename Message>
struct ReceivedFrame {
    Message message;
    ReceivedSamples samples;
};

// Reads frame after frame from a pipe. After an error the place in the stream is unknown: stop reading.
class FrameReader {
public:
    explicit FrameReader(int fd)
        : m_fd(fd)
    {
    }

    // Waits for a frame. Empty when the stream ended before one began. The error text names no value of the message.
    template<typename Message>
    Result<std::optional<ReceivedFrame<Message>>> read()
    {
        auto const json = read_json_section();
        if (!json)
            return std::unexpected(json.error());
        if (!*json)
            return std::nullopt;
        auto message = parse_json<Message>({ (*json)->bytes.get(), (*json)->size });
        if (!message)
            return std::unexpected(message.error().for_log());
        auto samples = read_samples();
        if (!samples)
            return std::unexpected(std::move(samples.error()));
        return ReceivedFrame<Message> { std::move(*message), std::move(*samples) };
    }

private:
    struct Section {
        std::unique_ptr<char[]> bytes;
        std::size_t size = 0;
    };
    Result<std::optional<Section>> read_json_section();
    Result<ReceivedSamples> read_samples();
    Result<> read_exactly(char* into, std::size_t size);
    Result<std::size_t> read_some(char* into, std::size_t size);

    int m_fd;
    // What was read beyond the last length: small messages then need one read.
    std::unique_ptr<char[]> m_buffer = std::make_unique_for_overwrite<char[]>(buffer_size);
    std::size_t m_begin = 0;
    std::size_t m_end = 0;
    static constexpr std::size_t buffer_size = 8192;
};

}
