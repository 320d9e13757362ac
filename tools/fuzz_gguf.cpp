#include "engine/gguf.h"
#include "src/models/gguf.h"

#include <cstdlib>
#include <sstream>

#include <sys/mman.h>
#include <unistd.h>

namespace {

// What the engine can read, it can also write, and it reads the same again.
void read_as_engine(std::string const& bytes)
{
    std::istringstream file(bytes);
    auto const head = ostrel::read_gguf_head(file, bytes.size());
    if (!head)
        return;
    for (auto const& [key, value] : head->entries) {
        value.text();
        value.texts();
        value.boolean();
        value.number();
    }
    std::ostringstream copy;
    ostrel::write_gguf_head(copy, *head);
    auto const data_size = bytes.size() > head->data_start ? bytes.size() - head->data_start : 0;
    auto const text = copy.str() + std::string(data_size, '\0');
    std::istringstream copied(text);
    auto const again = ostrel::read_gguf_head(copied, text.size());
    if (!again || again->entries.size() != head->entries.size() || again->tensors.size() != head->tensors.size())
        std::abort();
}

void read_as_application(std::string const& bytes)
{
    static int const file = memfd_create("model", 0);
    static auto const path = "/proc/self/fd/" + std::to_string(file);
    if (ftruncate(file, 0) != 0 || pwrite(file, bytes.data(), bytes.size(), 0) < 0)
        std::abort();
    sorvek::read_gguf_metadata(path);
    sorvek::read_gguf_metadata(path, sorvek::GgufWanted::SpeechModel);
}

}

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    std::string const bytes(reinterpret_cast<char const*>(data), size);
    read_as_engine(bytes);
    read_as_application(bytes);
    return 0;
}
