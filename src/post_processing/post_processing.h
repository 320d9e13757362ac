#pragma once
#include "libs/base/clock.h"
#include "src/settings/settings.h"

#include <stop_token>

namespace sorvek {

// Has a transcript rewritten by the language model and with the prompt of the user's choice.
struct PostProcessOutcome {
    std::string text; // to be delivered, whatever went wrong: at worst the transcript
    std::optional<std::string> post_processed_text {};
    std::optional<std::string> post_process_prompt {};
    bool post_process_failed = false; // It was wanted, and the text is the plain transcript.
};

// Blocks for 60 s at most. A stop ends it at once, with the transcript. Without `post_process` nothing is done.
PostProcessOutcome post_process_with_timeout(Shell&, std::string transcript, bool post_process, std::stop_token,
    Clock::duration limit = std::chrono::seconds(60));

// The parts of it that need no server.
std::string_view strip_think_block(std::string_view answer); // without the reasoning that some models begin with
std::string strip_invisible_characters(std::string_view);

}
