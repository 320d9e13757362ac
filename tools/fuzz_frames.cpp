#include "src/engine_supervisor/protocol.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include <sys/mman.h>
#include <unistd.h>

using namespace sorvek;

namespace {

// Reads the bytes as a stream of frames. Whatever can be read must also come back from its own text.
template<typename Message>
void read_stream(std::string_view bytes)
{
    static int const file = memfd_create("frames", 0);
    if (ftruncate(file, 0) != 0 || pwrite(file, bytes.data(), bytes.size(), 0) < 0 || lseek(file, 0, SEEK_SET) != 0)
        std::abort();
    FrameReader reader(file);
    for (;;) {
        auto const frame = reader.template read<Message>();
        if (!frame || !*frame)
            return;
        auto const text = json_text((*frame)->message);
        auto const again = parse_json<Message>(text);
        if (!again || json_text(*again) != text || log_text(*again).empty())
            std::abort();
    }
}

}

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    std::string_view const bytes(reinterpret_cast<char const*>(data), size);
    // A length that nothing follows only costs time here: the sanitizer marks every byte of the memory for it.
    std::uint32_t length = 0;
    std::memcpy(&length, data, std::min(size, sizeof length));
    if (length < 1'000'000 || length > frame_section_limit) {
        read_stream<Request>(bytes);
        read_stream<Response>(bytes);
    }
    // The lengths are hard to guess: the same bytes again, as the message of a sound frame.
    auto const frame = encode_frame(bytes);
    read_stream<Request>(frame->head);
    read_stream<Response>(frame->head);
    return 0;
}
