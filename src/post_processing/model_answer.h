#pragma once
#include <optional>
#include <string>
#include <string_view>

// Finds the text that was asked for in what a language model has answered. Models wrap it in thoughts, Markdown and
// JSON.
namespace sorvek {

// Empty: there is nothing in it that anybody has dictated. `request` is all that the model was told in plain words:
// JSON stays if it is about JSON.
std::optional<std::string> read_plain_answer(std::string_view answer, std::string_view request);
// The same after a request for {"transcription": "…"}.
std::optional<std::string> read_structured_answer(std::string_view answer);

// The parts of both.
std::string_view strip_think_block(std::string_view answer); // Thoughts that never end are all of the answer.
std::string_view strip_code_fence(std::string_view answer);  // one around all of it
std::string strip_invisible_characters(std::string_view);    // and controls, but for tabs and line ends

}
