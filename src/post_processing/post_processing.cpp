#include "src/post_processing/post_processing.h"

#include "libs/base/log.h"
#include "libs/base/record.h"
#include "libs/base/text.h"
#include "libs/base/thread.h"
#include "src/post_processing/llm_client.h"

#include <algorithm>
#include <atomic>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::actions";
    constexpr std::string_view placeholder = "${output}"; // stands for the transcript in a prompt

    struct PostProcessAttempt {
        enum Kind { NothingToDo, Failed, Text } kind;
        std::string text {};
    };

    std::string with_output(std::string_view prompt, std::string_view output)
    {
        std::string result;
        for (;;) {
            auto const place = prompt.find(placeholder);
            result += prompt.substr(0, place);
            if (place == prompt.npos)
                return result;
            result += output;
            prompt.remove_prefix(place + placeholder.size());
        }
    }

    // Models like to wrap what they were asked for: "```json\n{…}\n```".
    std::string_view without_fence(std::string_view answer)
    {
        auto inside = trim(answer);
        if (inside.size() < 6 || !inside.starts_with("```") || !inside.ends_with("```"))
            return answer;
        auto const line_end = inside.find('\n');
        if (line_end == inside.npos)
            return answer;
        return trim(inside.substr(line_end, inside.size() - line_end - 3));
    }

    Json transcription_schema()
    {
        Json transcription = Json::Object {
            { "type", "string" },
            { "description", "The cleaned and processed transcription text" },
        };
        return Json::Object {
            { "type", "object" },
            { "properties", Json::Object { { "transcription", std::move(transcription) } } },
            { "required", Json::Array { "transcription" } },
            { "additionalProperties", false },
        };
    }

    // What a model made of the request for {"transcription": "…"}. Empty: nothing that can be delivered.
    std::optional<std::string> read_structured_answer(std::string_view answer)
    {
        auto const parsed = parse_json<Json>(answer);
        if (parsed) {
            if (auto const* const transcription = (*parsed)["transcription"].text())
                return *transcription;
            log_error(log_target, "Structured output response missing 'transcription' field");
            return {};
        }
        // Half an object is no text that anybody has dictated.
        auto const is_text = !trim(answer).starts_with('{');
        log_error(log_target, "Failed to parse structured output JSON: {}. {}", parsed.error().log_message,
            is_text ? "Returning raw content." : "Falling back to original transcription.");
        return is_text ? std::optional<std::string> { answer } : std::nullopt;
    }

    // Some models give JSON though nobody asked for it.
    std::string read_plain_answer(std::string_view answer)
    {
        if (auto const parsed = parse_json<Json>(without_fence(answer)))
            if (auto const* const transcription = (*parsed)["transcription"].text())
                return *transcription;
        return std::string { answer };
    }

    PostProcessAttempt post_process_transcription(
        AppSettings const& settings, std::string const& transcript, std::stop_token const& stop)
    {
        auto const skipped = [](PostProcessAttempt::Kind kind, std::string const& why) -> PostProcessAttempt {
            log_debug(log_target, "{}", why);
            return { kind };
        };
        using enum PostProcessAttempt::Kind;
        if (trim(transcript).empty())
            return skipped(NothingToDo, "Post-processing skipped because the transcription is empty");
        auto const provider = std::ranges::find(
            settings.post_process_providers, settings.post_process_provider_id, &PostProcessProvider::id);
        if (provider == settings.post_process_providers.end())
            return skipped(Failed, "Post-processing enabled but no provider is selected");
        auto const& id = provider->id;
        auto const model = settings.post_process_models.find(id);
        if (model == settings.post_process_models.end() || trim(model->second).empty())
            return skipped(
                Failed, fmt::format("Post-processing skipped because provider '{}' has no model configured", id));
        auto const& prompt_id = settings.post_process_selected_prompt_id;
        if (!prompt_id)
            return skipped(Failed, "Post-processing skipped because no prompt is selected");
        auto const prompt = std::ranges::find(settings.post_process_prompts, *prompt_id, &LLMPrompt::id);
        if (prompt == settings.post_process_prompts.end())
            return skipped(
                Failed, fmt::format("Post-processing skipped because prompt '{}' was not found", *prompt_id));
        if (trim(prompt->prompt).empty())
            return skipped(Failed, "Post-processing skipped because the selected prompt is empty");

        log_debug(log_target, "Starting LLM post-processing with provider '{}' (model: {})", id, model->second);
        auto const key = settings.post_process_api_keys.find(id);
        std::string const api_key = key == settings.post_process_api_keys.end() ? "" : key->second.text();
        LlmRequest request {
            .provider = *provider,
            .api_key = api_key,
            .model = model->second,
            .user_text = transcript,
            .disable_reasoning = id == "openrouter" || id == "custom",
        };
        if (provider->supports_structured_output) {
            log_debug(log_target, "Using structured outputs for provider '{}'", id);
            if (id == "apple_intelligence")
                return skipped(Failed, "Apple Intelligence provider selected on unsupported platform");
            request.system_prompt = trim(with_output(prompt->prompt, ""));
            request.json_schema = transcription_schema();
            auto const answer = chat_completion(request, stop);
            if (stop.stop_requested())
                return { Failed };
            if (answer && *answer) {
                auto const transcription = read_structured_answer(without_fence(strip_think_block(**answer)));
                if (!transcription)
                    return { Failed };
                auto text = strip_invisible_characters(*transcription);
                log_debug(log_target,
                    "Structured output post-processing succeeded for provider '{}'. Output length: {} chars", id,
                    text.size());
                return { Text, std::move(text) };
            }
            if (answer) {
                log_error(log_target, "LLM API response has no content");
                return { Failed };
            }
            log_warn(log_target, "Structured output failed for provider '{}': {}. Falling back to legacy mode.", id,
                answer.error().full_text());
        }

        request.user_text = with_output(prompt->prompt, transcript);
        request.system_prompt.reset();
        request.json_schema.reset();
        log_debug(log_target, "Processed prompt length: {} chars", request.user_text.size());
        auto const answer = provider->api_format == PostProcessApiFormat::Anthropic
            ? send_anthropic_messages(request, stop)
            : chat_completion(request, stop);
        if (stop.stop_requested())
            return { Failed };
        if (!answer) {
            log_error(log_target,
                "LLM post-processing failed for provider '{}': {}. Falling back to original transcription.", id,
                answer.error().full_text());
            return { Failed };
        }
        if (!*answer) {
            log_error(log_target, "LLM API response has no content");
            return { Failed };
        }
        auto text = strip_invisible_characters(read_plain_answer(strip_think_block(**answer)));
        log_debug(
            log_target, "LLM post-processing succeeded for provider '{}'. Output length: {} chars", id, text.size());
        return { Text, std::move(text) };
    }
}

std::string_view strip_think_block(std::string_view answer)
{
    constexpr std::string_view start = "<think>";
    constexpr std::string_view end = "</think>";
    auto const text = trim_start(answer);
    auto const place = text.starts_with(start) ? text.find(end, start.size()) : text.npos;
    return place == text.npos ? answer : trim_start(text.substr(place + end.size()));
}

std::string strip_invisible_characters(std::string_view text)
{
    std::string result;
    char32_t previous = 0;
    while (!text.empty()) {
        auto const c = take_code_point(text);
        if (c == U'\u200B' || c == U'\uFEFF')
            continue;
        if (c == U'\u200C' || c == U'\u200D') {
            // Persian, Hindi and joined emoji need them between their characters.
            auto rest = text;
            if (previous < 0x80 || rest.empty() || take_code_point(rest) < 0x80)
                continue;
        }
        append_code_point(result, c);
        previous = c;
    }
    return result;
}

PostProcessOutcome post_process_with_timeout(
    Shell& shell, std::string transcript, bool post_process, std::stop_token stop, Clock::duration limit)
{
    if (!post_process)
        return { std::move(transcript) };
    auto const settings = load_settings(shell);

    // Ends the attempt when the caller stops it, and when its time is over.
    std::stop_source attempt_stop;
    std::stop_callback const on_stop { stop, [&] { attempt_stop.request_stop(); } };
    std::atomic<bool> is_too_late = false;
    auto const watch = start_thread("post-process-limit", [&](std::stop_token const& ended) {
        std::mutex mutex;
        std::unique_lock lock { mutex };
        std::condition_variable_any never;
        wait_until(never, lock, Clock::in(limit), ended, [] { return false; });
        if (!ended.stop_requested()) {
            is_too_late = true;
            attempt_stop.request_stop();
        }
    });
    auto attempt = watch ? post_process_transcription(settings, transcript, attempt_stop.get_token())
                         : PostProcessAttempt { PostProcessAttempt::Failed };

    if (stop.stop_requested())
        return { std::move(transcript) };
    if (is_too_late) {
        log_warn(
            log_target, "Post-processing timed out after {}; pasting the original transcription", duration_text(limit));
        return { .text = std::move(transcript), .post_process_failed = true };
    }
    switch (attempt.kind) {
    case PostProcessAttempt::NothingToDo:
        return { std::move(transcript) };
    case PostProcessAttempt::Failed:
        return { .text = std::move(transcript), .post_process_failed = true };
    case PostProcessAttempt::Text:
        break;
    }
    if (trim(attempt.text).empty()) {
        log_warn(log_target, "Post-processing returned an empty response. Falling back to original transcription.");
        return { .text = std::move(transcript), .post_process_failed = true };
    }
    PostProcessOutcome outcome { .text = attempt.text, .post_processed_text = std::move(attempt.text) };
    auto const& prompts = settings.post_process_prompts;
    auto const prompt = std::ranges::find(prompts, settings.post_process_selected_prompt_id, &LLMPrompt::id);
    if (prompt != prompts.end())
        outcome.post_process_prompt = prompt->prompt;
    return outcome;
}

}
