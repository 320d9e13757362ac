#include "frontend/pages.h"
#include "libs/base/log.h"
#include <algorithm>
#include <brotli/decode.h>
#include <iterator>

asm(".pushsection .rodata\n"
    "pages_begin: .incbin \"" PAGES_BIN "\"\n"
    ".popsection");

extern "C" {
[[gnu::visibility("hidden")]] extern std::uint8_t const pages_begin;
}

namespace sorvek::pages {

namespace {

    struct Entry {
        std::string_view path, mime_type;
        std::size_t offset, packed_size, size;
    };
    constexpr Entry entries[] = {
#include "pages_table.inc"
    };

}

std::optional<File> read(std::string_view path)
{
    auto const* const entry = std::ranges::find(entries, path, &Entry::path);
    if (entry == std::end(entries))
        return std::nullopt;
    File file { entry->mime_type, std::string(entry->size, '\0') };
    auto size = entry->size;
    auto* const bytes = reinterpret_cast<std::uint8_t*>(file.bytes.data());
    if (BrotliDecoderDecompress(entry->packed_size, &pages_begin + entry->offset, &size, bytes)
        != BROTLI_DECODER_RESULT_SUCCESS)
        return std::nullopt;
    return file;
}

std::optional<File> serve(std::string_view path)
{
    if (path.ends_with('/'))
        path.remove_suffix(1);
    if (path.starts_with('/'))
        path.remove_prefix(1);
    auto const name = fmt::format("/{}", path.empty() ? "index.html" : path);
    for (auto const& place : { name, name + ".html", name + "/index.html", std::string { "/index.html" } }) {
        if (auto file = read(place))
            return file;
        log_debug("tarvo_app_lib::pages", "There is no page {}", place);
    }
    return std::nullopt;
}

}
