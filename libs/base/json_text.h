#pragma once
#include "libs/base/json.h"

// The pieces of JSON text that the tree and the records share. Only for json.cpp, record_reader.cpp and record_writer.cpp.
namespace sorvek::detail {

struct ParseError {
    std::string message; // quotes nothing
    std::size_t place;   // in bytes
};
// Fills the tree from a text. nlohmann's own messages quote what was read last, so they stay here.
std::optional<ParseError> parse_tree(std::string_view text, Json& into);

// " at line 1 column 7", for the value that begins at the place or after the blanks there.
std::string position_text(std::string_view text, std::size_t place);

// With quotes and escapes. Bytes that aren't UTF-8 become U+FFFD.
void append_quoted(std::string& out, std::string_view text);
// The shortest form that reads back as the same value, with ".0" when it is whole; null if it isn't finite.
void append_float(std::string& out, double value);
void append_float(std::string& out, float value);

}
