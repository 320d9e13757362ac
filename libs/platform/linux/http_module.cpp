// Talks to web servers with libcurl. A module of its own, so that only runs that fetch something load it: nothing here
// uses the program's libraries.

#include "libs/platform/linux/http_module.h"

#include <algorithm>
#include <charconv>
#include <exception>
#include <memory>
#include <mutex>
#include <string_view>

#include <curl/curl.h>

using namespace sorvek;
using namespace std::chrono_literals;

namespace {

constexpr auto connections_live = 30s;
constexpr auto tick_interval = 1s;

// One request at a time, with the connections that earlier ones left open.
struct Line {
    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi { curl_multi_init(), curl_multi_cleanup };
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy { curl_easy_init(), curl_easy_cleanup };
    std::string server {}; // "https://example.org:8080", of the last request
    Clock::time_point used {};
};

class Lines {
public:
    Line take(std::string_view server)
    {
        std::vector<Line> closed; // outside the lock: saying goodbye can take a moment
        std::lock_guard const lock { m_mutex };
        auto const old = std::ranges::partition(
            m_free, [&](auto const& line) { return Clock::now() - line.used < connections_live; });
        closed.assign(std::make_move_iterator(old.begin()), std::make_move_iterator(old.end()));
        m_free.erase(old.begin(), old.end());
        auto const known = std::ranges::find(m_free, server, &Line::server);
        if (known == m_free.end())
            return Line { .server = std::string(server) };
        auto line = std::move(*known);
        m_free.erase(known);
        return line;
    }

    void give_back(Line line)
    {
        line.used = Clock::now();
        std::lock_guard const lock { m_mutex };
        m_free.push_back(std::move(line));
    }

private:
    std::mutex m_mutex;
    std::vector<Line> m_free;
};

// Never destroyed: at the program's end other threads may still be in a request.
Lines& lines()
{
    static auto* const all = [] {
        curl_global_init(CURL_GLOBAL_DEFAULT);
        return new Lines;
    }();
    return *all;
}

std::string_view server_of(std::string_view url)
{
    auto const host = url.find("://");
    return host == url.npos ? url : url.substr(0, url.find_first_of("/?#", host + 3));
}

std::string_view trimmed(std::string_view text)
{
    auto const begin = text.find_first_not_of(" \t\r\n");
    return begin == text.npos ? "" : text.substr(begin, text.find_last_not_of(" \t\r\n") - begin + 1);
}

std::string lower(std::string_view text)
{
    std::string result { text };
    for (auto& c : result)
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
    return result;
}

// What arrives for one request. libcurl calls it, and no exception may pass through there.
struct Exchange {
    HttpRequest const& request;
    HttpReceiver const& receiver;
    HttpAnswer answer {};
    bool has_head = false; // the final one's, not a redirect's
    bool refused = false;
    Clock::time_point heard = Clock::now();
    std::exception_ptr exception {};

    template<typename Function>
    bool call(Function const& function)
    {
        try {
            refused = !function();
        } catch (...) {
            exception = std::current_exception();
            refused = true;
        }
        heard = Clock::now(); // The receiver may have waited for something of its own.
        return !refused;
    }

    bool take_head()
    {
        if (has_head)
            return true;
        has_head = true;
        if (auto const length = answer.headers.find("content-length");
            length != answer.headers.end() && !answer.headers.contains("transfer-encoding")) {
            std::uint64_t value = 0;
            auto const* const end = length->second.data() + length->second.size();
            if (auto const read = std::from_chars(length->second.data(), end, value);
                read.ec == std::errc {} && read.ptr == end)
                answer.length = value;
        }
        return call([&] { return !receiver.head || receiver.head(answer); });
    }

    bool take_header(std::string_view line)
    {
        heard = Clock::now();
        if (has_head)
            return true; // What follows a body in pieces.
        if (line.starts_with("HTTP/")) {
            answer = {};
            auto const space = std::min(line.find(' '), line.size());
            answer.version = trimmed(line.substr(0, space));
            auto const status = trimmed(line.substr(space));
            std::from_chars(status.data(), status.data() + status.size(), answer.status);
            return true;
        }
        if (auto const colon = line.find(':'); colon != line.npos) {
            auto& value = answer.headers[lower(trimmed(line.substr(0, colon)))];
            value.append(value.empty() ? "" : ", ").append(trimmed(line.substr(colon + 1)));
            return true;
        }
        if (!trimmed(line).empty())
            return true;
        auto const location = answer.headers.find("location");
        auto const redirects = request.follow_redirects && answer.status / 100 == 3 && location != answer.headers.end()
            && !location->second.empty();
        return answer.status < 200 || redirects || take_head();
    }

    bool take_data(std::span<char const> piece)
    {
        heard = Clock::now();
        return take_head() && call([&] { return !receiver.data || receiver.data(piece); });
    }
};

std::size_t on_header(char* data, std::size_t, std::size_t size, void* exchange)
{
    return static_cast<Exchange*>(exchange)->take_header({ data, size }) ? size : size + 1;
}

std::size_t on_data(char* data, std::size_t, std::size_t size, void* exchange)
{
    return static_cast<Exchange*>(exchange)->take_data({ data, size }) ? size : size + 1;
}

std::unexpected<HttpError> fail(HttpError::Stage stage, HttpError::Cause cause, std::string message)
{
    return std::unexpected(HttpError { stage, cause, std::move(message) });
}

long milliseconds(Clock::duration duration)
{
    return static_cast<long>(std::clamp<Clock::duration>(duration, 1ms, 24h) / std::chrono::milliseconds(1));
}

HttpError::Stage failed_stage(CURL* easy, CURLcode code, Exchange const& exchange)
{
    long redirects = 0;
    curl_off_t sent_after = 0;
    curl_easy_getinfo(easy, CURLINFO_REDIRECT_COUNT, &redirects);
    curl_easy_getinfo(easy, CURLINFO_PRETRANSFER_TIME_T, &sent_after);
    using enum HttpError::Stage;
    if (code == CURLE_TOO_MANY_REDIRECTS)
        return Redirect;
    if (code == CURLE_URL_MALFORMAT || code == CURLE_UNSUPPORTED_PROTOCOL)
        return redirects > 0 || exchange.answer.status / 100 == 3 ? Redirect : Build;
    // The only limit that libcurl itself watches is the one for connecting.
    if (sent_after == 0 || code == CURLE_COULDNT_CONNECT || code == CURLE_COULDNT_RESOLVE_HOST
        || code == CURLE_COULDNT_RESOLVE_PROXY || code == CURLE_OPERATION_TIMEDOUT || code == CURLE_SSL_CONNECT_ERROR
        || code == CURLE_PEER_FAILED_VERIFICATION)
        return Connect;
    return exchange.has_head ? Body : Request;
}

std::expected<HttpAnswer, HttpError> perform(
    Line& line, HttpRequest const& request, HttpReceiver const& receiver, std::stop_token const& stop)
{
    using enum HttpError::Stage;
    using enum HttpError::Cause;
    auto* const multi = line.multi.get();
    auto* const easy = line.easy.get();
    if (!multi || !easy)
        return fail(Build, Failed, "out of memory");

    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers { nullptr, curl_slist_free_all };
    auto const add_header
        = [&](std::string const& header) { headers.reset(curl_slist_append(headers.release(), header.c_str())); };
    for (auto const& header : request.headers) {
        auto const colon = header.find(':');
        if (colon == header.npos || header.find_first_of(std::string_view("\r\n\0", 3)) != header.npos)
            return fail(Build, Failed, "a header is malformed");
        // libcurl takes a name without a value for the wish to leave the header out, unless it ends in a semicolon.
        add_header(
            trimmed(std::string_view(header).substr(colon + 1)).empty() ? header.substr(0, colon) + ";" : header);
    }
    if (request.body)
        add_header(
            "Expect:"); // Otherwise it asks before a long body, and waits a second for servers that don't answer.

    Exchange exchange { request, receiver };
    char message[CURL_ERROR_SIZE] = "";
    curl_easy_reset(easy); // Connections stay.
    curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    // A name that is being looked up can't be given up: with this the look-up ends alone, and a cancel needn't wait.
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, message);
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(easy, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
    curl_easy_setopt(easy, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, milliseconds(request.connect_limit));
    curl_easy_setopt(easy, CURLOPT_MAXAGE_CONN, static_cast<long>(connections_live / 1s));
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPIDLE, 15L);
    curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, 256L * 1024);
    if (!request.use_proxy)
        curl_easy_setopt(easy, CURLOPT_PROXY, "");
    if (request.body) {
        curl_easy_setopt(easy, CURLOPT_POST, 1L);
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body->size()));
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body->data());
    }
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, on_header);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, &exchange);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, on_data);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &exchange);

    curl_multi_add_handle(multi, easy);
    struct Removal {
        CURLM* multi;
        CURL* easy;
        ~Removal() { curl_multi_remove_handle(multi, easy); }
    } const removal { multi, easy };
    std::stop_callback const wake { stop, [multi] { curl_multi_wakeup(multi); } };

    auto next_tick = Clock::in(tick_interval);
    for (;;) {
        if (stop.stop_requested())
            return fail(exchange.has_head ? Body : Request, Cancelled, "cancelled");
        int running = 0;
        if (auto const code = curl_multi_perform(multi, &running); code != CURLM_OK)
            return fail(Request, Failed, curl_multi_strerror(code));
        if (running == 0)
            break;
        auto const now = Clock::now();
        if (now >= next_tick) {
            next_tick = now + tick_interval;
            if (receiver.tick)
                receiver.tick();
        }
        auto const silent_at = request.silence_limit > Clock::never - exchange.heard
            ? Clock::never
            : exchange.heard + request.silence_limit;
        if (now >= silent_at)
            return fail(exchange.has_head ? Body : Request, TimedOut,
                exchange.has_head ? "the server fell silent" : "the server doesn't answer");
        auto const wait = std::min(next_tick, silent_at) - now;
        curl_multi_poll(multi, nullptr, 0, static_cast<int>(milliseconds(wait)), nullptr);
    }

    int left = 0;
    auto const* const end = curl_multi_info_read(multi, &left);
    auto const code = end ? end->data.result : CURLE_FAILED_INIT;
    auto const complete = code == CURLE_OK && exchange.take_head();
    if (exchange.exception)
        std::rethrow_exception(exchange.exception);
    if (complete)
        return std::move(exchange.answer);
    if (exchange.refused)
        return fail(exchange.has_head ? Body : Request, Refused, "the answer was refused");
    return fail(failed_stage(easy, code, exchange), code == CURLE_OPERATION_TIMEDOUT ? TimedOut : Failed,
        *message ? message : curl_easy_strerror(code));
}

}

void sorvek_http_request(HttpRequest const& request, HttpReceiver const& receiver, std::stop_token const& stop,
    std::expected<HttpAnswer, HttpError>& result)
{
    auto line = lines().take(server_of(request.url));
    result = perform(line, request, receiver, stop);
    lines().give_back(std::move(line));
}
