#pragma once
#include "libs/base/clock.h"
#include "src/desktop/notices.h"
#include "src/settings/settings.h"

#include <stop_token>

namespace sorvek {

struct PostProcessFailure {
    NoticeReason reason;
    std::optional<std::string> detail {}; // what the service answered, if it refused
    bool operator==(PostProcessFailure const&) const = default;
};

// Has a transcript rewritten by the language model and with the prompt of the user's choice.
struct PostProcessOutcome {
    std::string text; // to be delivered, whatever went wrong: at worst the transcript
    std::optional<std::string> post_processed_text {};
    std::optional<std::string> post_process_prompt {};
    std::optional<PostProcessFailure> post_process_failed {}; // It was wanted, and the text is the plain transcript.
};

// Blocks for 60 s at most. A stop ends it at once, with the transcript. Without `post_process` nothing is done.
PostProcessOutcome post_process_with_timeout(Shell&, std::string transcript, bool post_process, std::stop_token,
    Clock::duration limit = std::chrono::seconds(60));

}
