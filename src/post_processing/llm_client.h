#pragma once
#include "libs/base/error.h"
#include "libs/base/json.h"
#include "libs/platform/http.h"
#include "src/desktop/notices.h"
#include "src/settings/settings.h"

#include <stop_token>

// Asks language models: any server that speaks OpenAI's Chat Completions or Anthropic's Messages over HTTP.
//
// All calls block; a stop ends them at once with an error. Error texts may be logged and shown: they quote no prompt,
// no transcript and no key, whatever the server says.
namespace sorvek {

// What is sent to each provider: who asks, and with which key.
struct LlmRequest {
    PostProcessProvider const& provider;
    std::string const& api_key; // may be empty
    std::string const& model;
    std::string user_text;
    std::optional<std::string> system_prompt {};
    std::optional<Json> json_schema {}; // of the answer
    bool disable_reasoning = false;     // Models that refuse this are asked again without it.
};

struct LlmFailure {
    std::string message;                  // for the log
    NoticeReason reason;                  // for the user
    std::optional<std::string> answer {}; // the server's words, if it refused
};
// The answer's text. Empty: the provider sent none.
using LlmAnswer = std::expected<std::optional<std::string>, LlmFailure>;

LlmAnswer chat_completion(LlmRequest const&, std::stop_token);
// The same in Anthropic's form, with the user's text alone.
LlmAnswer send_anthropic_messages(LlmRequest const&, std::stop_token);
// The names of the provider's models, as it lists them.
Result<std::vector<std::string>> list_models(PostProcessProvider const&, std::string const& api_key, std::stop_token);

// Without name, password, query and fragment.
std::string redact_url_str(std::string_view url);

}
