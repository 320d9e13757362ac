#include "src/catalog/catalog_text.h"

// The assembler copies the file into the program's constant data.
asm(".pushsection .rodata\n"
    "catalog_text_begin: .incbin \"" CATALOG_JSON "\"\n"
    "catalog_text_end: .byte 0\n"
    ".popsection");

extern "C" {
[[gnu::visibility("hidden")]] extern char const catalog_text_begin;
[[gnu::visibility("hidden")]] extern char const catalog_text_end;
}

namespace sorvek {

std::string_view catalog_text() { return { &catalog_text_begin, &catalog_text_end }; }

}
