#pragma once
#include "libs/base/clock.h"

#include <stop_token>
#include <string>

namespace sorvek {

// Users may have each dictation changed by a program of their own: "hooks/transcription" in the data folder. It reads
// the text from its standard input, and what it prints takes the text's place. Without that program, and whatever goes
// wrong with it, the text stays as it is. Blocks for 30 s at most; a stop ends it at once.
std::string apply_transcription_hook(
    std::string text, std::stop_token const&, Clock::duration limit = std::chrono::seconds { 30 });

}
