#include "src/post_processing/llm_client.h"

#include "libs/base/foreign_text.h"
#include "libs/base/log.h"
#include "libs/base/record.h"
#include "libs/base/text.h"

#include <algorithm>
#include <mutex>
#include <set>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::llm_client";
    constexpr auto home_page = "https://sorvek.invalid/";
    constexpr std::size_t longest_answer = 16 << 20; // bytes
    constexpr std::uint32_t anthropic_max_tokens = 4096;

    struct Answer {
        int status = 0;
        std::string version;
        std::string body;
        bool is_success() const { return status >= 200 && status < 300; }
    };

    std::string trimmed_base_url(PostProcessProvider const& provider)
    {
        std::string_view url = provider.base_url;
        return std::string { url.substr(0, url.find_last_not_of('/') + 1) };
    }

    // One conversation with one provider.
    class Client {
    public:
        Client(PostProcessProvider const& provider, std::string const& api_key, std::vector<std::string_view> secrets,
            std::stop_token stop)
            : m_provider(provider)
            , m_api_key(api_key)
            , m_secrets(std::move(secrets))
            , m_stop(std::move(stop))
        {
            m_secrets.push_back(api_key);
        }

        // A body makes it a POST. `context` says what failed: "HTTP request failed".
        std::expected<Answer, LlmFailure> send(
            std::string const& url, std::optional<std::string> body, char const* context) const
        {
            auto headers = this->headers();
            if (!headers)
                return std::unexpected(headers.error());
            // A redirect would take the key to another server, and leave the body behind.
            HttpRequest const request {
                .url = url,
                .headers = std::move(*headers),
                .body = std::move(body),
                .connect_limit = std::chrono::seconds(10),
                .use_proxy = !is_loopback_url(url),
                .follow_redirects = false,
            };
            auto answer = http_text(request, longest_answer, m_stop);
            if (!answer)
                return describe_http_error(context, url, answer.error());
            auto& [head, text] = *answer;
            return Answer { head.status, head.version, std::move(text) };
        }

        // What the server says about a refusal.
        std::string quoted(std::string_view body) const { return foreign_text(body, m_secrets); }

        std::unexpected<LlmFailure> refused(Answer const& answer) const
        {
            return std::unexpected(LlmFailure {
                .message = fmt::format("API request failed with status {}: {}", answer.status, quoted(answer.body)),
                .reason = answer.status == 401 ? NoticeReason::KeyRefused : NoticeReason::Refused,
                .answer = reason_given(answer),
            });
        }

    private:
        // In the server's own words where it has any: {"error": {"message": "…"}}, or shorter, or the same in a list.
        std::string reason_given(Answer const& answer) const
        {
            if (auto const parsed = parse_json<Json>(answer.body)) {
                auto const& body = parsed->array() ? (*parsed)[0] : *parsed;
                auto const& error = body["error"];
                for (auto const* const words : { &error["message"], &error, &body["message"] })
                    if (auto const* const text = words->text(); text && !trim(*text).empty())
                        if (auto shown = quoted(*text); shown != "[REDACTED]")
                            return shown;
            }
            return fmt::format("HTTP {}", answer.status);
        }

        std::expected<std::vector<std::string>, LlmFailure> headers() const
        {
            std::vector<std::string> headers {
                "Content-Type: application/json",
                fmt::format("Referer: {}", home_page),
                fmt::format("User-Agent: Tarvo/1.0 (+{})", home_page),
                "X-Title: Tarvo",
            };
            auto const is_anthropic = m_provider.api_format == PostProcessApiFormat::Anthropic;
            if (m_api_key.empty())
                return headers;
            if (std::ranges::any_of(m_api_key, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7f; }))
                return std::unexpected(LlmFailure { fmt::format("Invalid {} header value: failed to parse header value",
                                                        is_anthropic ? "API key" : "authorization"),
                    NoticeReason::KeyRefused });
            if (is_anthropic) {
                headers.push_back("x-api-key: " + m_api_key);
                headers.emplace_back("anthropic-version: 2023-06-01");
            } else {
                headers.push_back("Authorization: Bearer " + m_api_key);
            }
            return headers;
        }

        std::unexpected<LlmFailure> describe_http_error(
            char const* context, std::string const& url, HttpError const& error) const
        {
            using Cause = HttpError::Cause;
            auto const reason = error.cause == Cause::TimedOut && error.stage != HttpError::Stage::Connect
                ? NoticeReason::TimedOut
                : NoticeReason::NotReached;
            if (error.cause == Cause::Cancelled)
                return std::unexpected(LlmFailure { "cancelled", reason });
            static constexpr char const* stages[] = { "builder", "connect, request", "request", "redirect", "body" };
            auto text
                = fmt::format("{} (kind: {}{}, url: {}): caused by: {}", context, stages[static_cast<int>(error.stage)],
                    error.cause == Cause::TimedOut ? ", timeout" : "", redact_url_str(url), quoted(error.message));
            log_error(log_target, "{}", text);
            return std::unexpected(LlmFailure { std::move(text), reason });
        }

        PostProcessProvider const& m_provider;
        std::string const& m_api_key;
        std::vector<std::string_view> m_secrets;
        std::stop_token m_stop;
    };

    std::unexpected<LlmFailure> incomplete(std::string message)
    {
        return std::unexpected(LlmFailure { std::move(message), NoticeReason::Incomplete });
    }

    std::unexpected<LlmFailure> not_understood(char const* context, std::string_view why)
    {
        auto text = fmt::format("{} (kind: decode): {}", context, why);
        log_error(log_target, "{}", text);
        return incomplete(std::move(text));
    }

    // A JSON object that has this list.
    std::expected<Json, LlmFailure> parse_answer(std::string_view body, char const* list)
    {
        constexpr auto context = "Failed to parse API response";
        auto answer = parse_json<Json>(body);
        if (!answer)
            return not_understood(context, answer.error().log_message);
        if (!(*answer)[list].array())
            return not_understood(context, fmt::format("missing field `{}`", list));
        return std::move(*answer);
    }

    std::optional<std::string> text_of(Json const& value)
    {
        auto const* const text = value.text();
        return text ? std::optional { *text } : std::nullopt;
    }

    // Endpoints that refuse to be asked not to reason, each with its model. They aren't asked again.
    class ReasoningSkipList {
    public:
        bool contains(std::string const& key) const
        {
            std::lock_guard const lock { m_mutex };
            return m_keys.contains(key);
        }
        void add(std::string const& key)
        {
            std::lock_guard const lock { m_mutex };
            m_keys.insert(key);
        }

    private:
        mutable std::mutex m_mutex;
        std::set<std::string> m_keys;
    };

    // Each kind of server has a member of its own for it.
    void ask_not_to_reason(Json& body, PostProcessProvider const& provider)
    {
        if (to_ascii_lower(provider.base_url).find("api.deepseek.com") != std::string::npos)
            body.set("thinking", Json::Object { { "type", "disabled" } });
        else if (provider.id == "openrouter")
            body.set("reasoning", Json::Object { { "effort", "none" }, { "exclude", true } });
        else
            body.set("reasoning_effort", "none");
    }

    Json chat_message(char const* role, std::string const& content)
    {
        return Json::Object { { "role", role }, { "content", content } };
    }
}

std::string redact_url_str(std::string_view url)
{
    auto const scheme = url.find("://");
    auto const host = scheme + 3;
    if (scheme == url.npos || scheme == 0 || host >= url.size() || url[host] == '/')
        return "<invalid URL>";
    url = url.substr(0, url.find_first_of("?#"));
    auto const authority = url.substr(host, url.find('/', host) - host);
    auto const user_end = authority.rfind('@');
    return fmt::format("{}{}", url.substr(0, host), url.substr(user_end == url.npos ? host : host + user_end + 1));
}

LlmAnswer chat_completion(LlmRequest const& request, std::stop_token stop)
{
    static auto& skip_list = *new ReasoningSkipList; // Requests may outlive main().

    auto const base_url = trimmed_base_url(request.provider);
    auto const url = base_url + "/chat/completions";
    auto const shown_url = redact_url_str(url);
    log_debug(log_target, "Sending chat completion request to: {}", shown_url);
    Client const client { request.provider, request.api_key,
        { request.user_text, request.system_prompt ? *request.system_prompt : std::string_view {} }, std::move(stop) };

    Json::Array messages;
    if (request.system_prompt)
        messages.push_back(chat_message("system", *request.system_prompt));
    messages.push_back(chat_message("user", request.user_text));
    Json body = Json::Object { { "model", request.model }, { "messages", std::move(messages) }, { "stream", false } };
    if (request.json_schema) {
        Json schema = Json::Object { { "name", "transcription_output" }, { "strict", true },
            { "schema", *request.json_schema } };
        body.set("response_format", Json::Object { { "type", "json_schema" }, { "json_schema", std::move(schema) } });
    }
    auto const key = base_url + "|" + request.model;
    auto const asks_not_to_reason = request.disable_reasoning && !skip_list.contains(key);
    auto const plain_body = json_text(body);
    if (asks_not_to_reason)
        ask_not_to_reason(body, request.provider);

    auto answer = client.send(url, json_text(body), "HTTP request failed");
    if (!answer)
        return std::unexpected(answer.error());
    log_debug(log_target, "Chat completion response received with status {} over {} from {}", answer->status,
        answer->version, shown_url);
    if (asks_not_to_reason && (answer->status == 400 || answer->status == 422)) {
        log_info(log_target,
            "Endpoint rejected request with reasoning disabled (status {}): {}. Retrying without reasoning fields",
            answer->status, client.quoted(answer->body));
        answer = client.send(url, plain_body, "HTTP retry failed");
        if (!answer)
            return std::unexpected(answer.error());
        log_debug(log_target, "Chat completion retry response received with status {} over {} from {}", answer->status,
            answer->version, shown_url);
        if (answer->is_success()) {
            log_info(log_target,
                "Retry without reasoning fields succeeded; '{}' (model '{}') will skip them from now on",
                redact_url_str(base_url), request.model);
            skip_list.add(key);
        }
    }
    if (!answer->is_success())
        return client.refused(*answer);

    auto const parsed = parse_answer(answer->body, "choices");
    if (!parsed)
        return std::unexpected(parsed.error());
    auto const& choice = (*parsed)["choices"][0];
    auto const reason = text_of(choice["finish_reason"]);
    if (reason == "length")
        return incomplete("Response was truncated at the provider's output token limit");
    if (reason == "content_filter")
        return incomplete("Response was cut off by the provider's content filter");
    return text_of(choice["message"]["content"]);
}

LlmAnswer send_anthropic_messages(LlmRequest const& request, std::stop_token stop)
{
    auto const url = trimmed_base_url(request.provider) + "/messages";
    auto const shown_url = redact_url_str(url);
    log_debug(log_target, "Sending Anthropic Messages request to: {}", shown_url);
    Client const client { request.provider, request.api_key, { request.user_text }, std::move(stop) };
    Json const body = Json::Object { { "model", request.model }, { "max_tokens", anthropic_max_tokens },
        { "messages", Json::Array { chat_message("user", request.user_text) } } };
    auto const answer = client.send(url, json_text(body), "HTTP request failed");
    if (!answer)
        return std::unexpected(answer.error());
    log_debug(log_target, "Anthropic Messages response received with status {} over {} from {}", answer->status,
        answer->version, shown_url);
    if (!answer->is_success())
        return client.refused(*answer);

    auto const parsed = parse_answer(answer->body, "content");
    if (!parsed)
        return std::unexpected(parsed.error());
    auto const reason = text_of((*parsed)["stop_reason"]);
    if (reason == "max_tokens")
        return incomplete(fmt::format("Response was truncated at the {} token limit", anthropic_max_tokens));
    if (reason == "refusal")
        return incomplete("Response was cut off by the provider's content filter");
    std::string text;
    for (auto const& block : *(*parsed)["content"].array())
        if (auto const* const type = block["type"].text(); type && *type == "text")
            text += text_of(block["text"]).value_or("");
    return text.empty() ? std::nullopt : std::optional { std::move(text) };
}

Result<std::vector<std::string>> list_models(
    PostProcessProvider const& provider, std::string const& api_key, std::stop_token stop)
{
    auto const url = trimmed_base_url(provider) + "/models";
    auto const shown_url = redact_url_str(url);
    log_debug(log_target, "Fetching models from: {}", shown_url);
    Client const client { provider, api_key, {}, std::move(stop) };
    auto const answer = client.send(url, {}, "Failed to fetch models");
    if (!answer)
        return fail(Error::Kind::Unavailable, answer.error().message);
    log_debug(log_target, "Model list response received with status {} over {} from {}", answer->status,
        answer->version, shown_url);
    if (!answer->is_success())
        return fail(Error::Kind::Unavailable,
            fmt::format("Model list request failed ({}): {}", answer->status, client.quoted(answer->body)));

    auto const parsed = parse_json<Json>(answer->body);
    if (!parsed)
        return fail(Error::Kind::Malformed,
            not_understood("Failed to parse model list response", parsed.error().log_message).error().message);
    std::vector<std::string> names;
    if (auto const* const data = (*parsed)["data"].array()) {
        for (auto const& model : *data)
            if (auto const name = text_of(model["id"]).or_else([&] { return text_of(model["name"]); }))
                names.push_back(*name);
    } else if (auto const* const list = parsed->array()) {
        for (auto const& model : *list)
            if (auto const* const name = model.text())
                names.push_back(*name);
    }
    return names;
}

}
