#pragma once
#include "libs/base/clock.h"

#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace sorvek {

// Requests to web servers.
//
//     auto const answer = http_text({ .url = "https://example.org/models" }, 1'000'000, stop);
//     if (!answer) return std::unexpected(answer.error().message);
//     if (answer->first.status == 200) parse(answer->second);
//
// The library behind it is loaded at the first request.
struct HttpRequest {
    std::string url;                     // http or https
    std::vector<std::string> headers {}; // "Name: value"
    std::optional<std::string> body {};  // With one it is a POST.
    Clock::duration connect_limit = std::chrono::seconds(15);
    Clock::duration silence_limit = std::chrono::seconds(60); // until the answer begins, then between two pieces of it
    bool use_proxy = true;                                    // not for a server on this machine
    bool follow_redirects = true; // "Authorization" and "Cookie" stay with their host and port.
};

struct HttpAnswer { // Every status is an answer, 404 too.
    int status = 0;
    std::string version {};                        // "HTTP/1.1"
    std::map<std::string, std::string> headers {}; // names in lower case
    std::optional<std::uint64_t> length {};        // of the body, as announced
};

struct HttpError {
    enum class Stage { Build, Connect, Request, Redirect, Body } stage;
    enum class Cause { Failed, TimedOut, Cancelled, Refused } cause; // Refused: by the receiver
    std::string message;                                             // the library's; never a header or a body
};

struct HttpReceiver {                               // On the caller's thread. False ends the request.
    std::function<bool(HttpAnswer const&)> head {}; // once, also where no body follows
    std::function<bool(std::span<char const>)> data {};
    std::function<void()> tick {}; // about once a second, whatever arrives
};

// Blocks until the answer has ended. Any thread. Connections are kept for 30 s and used again.
std::expected<HttpAnswer, HttpError> http_request(HttpRequest const&, HttpReceiver const&, std::stop_token);

// The same with the body as a text. One that is longer than `limit` bytes is refused.
std::expected<std::pair<HttpAnswer, std::string>, HttpError> http_text(
    HttpRequest const&, std::size_t limit, std::stop_token);

// Whether the address names this machine, by name or number. A proxy would look for it elsewhere.
bool is_loopback_url(std::string_view url);

}
