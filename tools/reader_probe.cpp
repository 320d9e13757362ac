// Tries the steps of reading aloud on texts of your own.
//
//     build/reader_probe split <letter.txt      the sentences, one a line

#include "src/reader/reading_text.h"

#include <iostream>
#include <iterator>

#include <fmt/format.h>

using namespace sorvek;

int main(int argument_count, char** arguments)
{
    if (argument_count != 2 || arguments[1] != std::string_view { "split" }) {
        fmt::print(stderr, "Usage: reader_probe split <TEXT\n");
        return 2;
    }
    std::string const text { std::istreambuf_iterator { std::cin }, {} };
    for (auto const& sentence : prepare_reading_text(text))
        fmt::print("{}\n", sentence.text);
}
