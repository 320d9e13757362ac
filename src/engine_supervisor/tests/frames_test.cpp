#include "libs/base/file.h"
#include "src/engine_supervisor/frames.h"

#include <bit>
#include <cstring>
#include <thread>

#include <gtest/gtest.h>
#include <unistd.h>

using namespace std::string_literals;

namespace sorvek {

namespace {

    struct Pipe {
        Pipe()
        {
            int ends[2];
            if (pipe(ends) != 0)
                std::abort();
            output = FileDescriptor(ends[0]);
            input = FileDescriptor(ends[1]);
        }
        FileDescriptor output, input;
    };

    std::string length(std::uint32_t value) { return { reinterpret_cast<char const*>(&value), sizeof value }; }
    std::string section(std::string const& bytes) { return length(static_cast<std::uint32_t>(bytes.size())) + bytes; }

    // What the frames of a stream hold, and how it ends: "1[] 2[4] end".
    std::string read_all(std::string const& stream, std::size_t step)
    {
        Pipe pipe;
        std::jthread const writer([&] {
            for (std::size_t at = 0; at < stream.size(); at += step)
                if (write(pipe.input.get(), stream.data() + at, std::min(step, stream.size() - at)) < 0)
                    std::abort();
            pipe.input.close();
        });
        FrameReader reader(pipe.output.get());
        std::string found;
        for (;;) {
            auto const frame = reader.read<int>();
            if (!frame)
                return found + frame.error().message;
            if (!*frame)
                return found + "end";
            found += std::to_string((*frame)->message) + "[" + std::to_string((*frame)->samples.span().size()) + "] ";
        }
    }

}

TEST(Frames, StreamsInPiecesOfAnySize)
{
    struct {
        std::string stream, result;
    } const cases[] = {
        { "", "end" },
        { section("1") + section("") + section(" 2\n") + section("12345678"), "1[0] 2[2] end" },
        { "\1\0"s, "unexpected end of file" },
        { length(4) + "12", "failed to fill whole buffer" },
        { section("1") + "\0"s, "failed to fill whole buffer" },
        { section("1") + length(8) + "1234", "failed to fill whole buffer" },
        { length(0x40000001), "frame section too large: 1073741825" },
        { section("1") + length(0xFFFFFFFF), "frame section too large: 4294967295" },
        { section("1") + section("123456"), "PCM section is not a whole number of f32s" },
        { section("1 2") + section(""), "trailing characters at line 1 column 3" },
        { section("\"secret\"") + section(""), "invalid type: string, expected i32 at line 1 column 1" },
    };
    for (auto const& c : cases)
        for (std::size_t const step : { 1, 3, 100 })
            EXPECT_EQ(read_all(c.stream, step), c.result) << "in pieces of " << step;
}

TEST(Frames, SamplesKeepTheirBits)
{
    std::vector<float> samples(100'000);
    for (std::uint32_t i = 0; i < samples.size(); ++i)
        samples[i] = std::bit_cast<float>(0x7F800000 + i); // infinity, then what is no number
    auto const frame = encode_frame("7", std::make_shared<std::vector<float> const>(samples));
    ASSERT_TRUE(frame);

    Pipe pipe;
    std::jthread const writer([&] {
        for (int i = 0; i < 2; ++i)
            EXPECT_TRUE(write_frame(pipe.input.get(), *frame));
    });
    FrameReader reader(pipe.output.get());
    for (int i = 0; i < 2; ++i) {
        auto const read = reader.read<int>();
        ASSERT_TRUE(read && *read);
        auto const received = (*read)->samples.span();
        ASSERT_EQ(received.size(), samples.size());
        EXPECT_EQ(std::memcmp(received.data(), samples.data(), received.size_bytes()), 0);
    }
}

}
