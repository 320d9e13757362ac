#pragma once
#include "libs/base/channel.h"
#include "libs/shell/shell.h"

#include <filesystem>
#include <stop_token>
#include <string>

namespace sorvek {

// Users may have each dictation changed by a program of their own: "hooks/transcription" in the data folder. It reads
// the text from its standard input, and what it prints takes the text's place. Without that program, and whatever goes
// wrong with it, the text stays as it is.
//
//     auto hook = find_transcription_hook(shell);                            // while the user speaks
//     …
//     text = apply_transcription_hook(text, std::move(hook), cancelled);
using FoundHook = PendingReply<std::filesystem::path>; // Closed: there is none.

// Never blocks: the disk may hang.
FoundHook find_transcription_hook(Shell&);
// Blocks for 30 s at most; a stop ends it at once. A disk that still hasn't said whether there is a program gets half a
// second.
std::string apply_transcription_hook(
    std::string text, FoundHook, std::stop_token const&, Clock::duration limit = std::chrono::seconds { 30 });

}
