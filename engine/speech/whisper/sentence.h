#pragma once
#include <string>

// The model leaves a capital or a full stop out now and then, mostly in short sayings.
namespace ostrel::whisper {

// The beginning of a text: with a capital, and without the blank that comes before every word.
std::string begin_text(std::string);
// A whole text: what ends in a word ends in a full stop. One word alone may be there to fill in, and keeps what it has;
// figures and scripts without capitals do, too.
std::string end_text(std::string);

}
