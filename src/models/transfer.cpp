#include "src/models/transfer.h"

#include "libs/base/text.h"
#include "libs/base/thread.h"

#include <algorithm>
#include <charconv>
#include <condition_variable>
#include <exception>

#include <sys/mman.h>

#include <fmt/format.h>

namespace sorvek {

namespace {

    using Kind = DownloadError::Kind;

    constexpr std::uint64_t range_size = 10'000'000;

    std::string_view reason_phrase(int status)
    {
        struct Phrase {
            int status;
            std::string_view text;
        };
        static constexpr Phrase phrases[] = { { 400, "Bad Request" }, { 401, "Unauthorized" }, { 403, "Forbidden" },
            { 404, "Not Found" }, { 407, "Proxy Authentication Required" }, { 408, "Request Timeout" }, { 410, "Gone" },
            { 416, "Range Not Satisfiable" }, { 429, "Too Many Requests" }, { 451, "Unavailable For Legal Reasons" },
            { 500, "Internal Server Error" }, { 502, "Bad Gateway" }, { 503, "Service Unavailable" },
            { 504, "Gateway Timeout" } };
        auto const found = std::ranges::find(phrases, status, &Phrase::status);
        return found == std::end(phrases) ? "<unknown status code>" : found->text;
    }

    std::optional<std::uint64_t> number(std::string_view text)
    {
        std::uint64_t value = 0;
        auto const read = std::from_chars(text.data(), text.data() + text.size(), value);
        return read.ec == std::errc {} && read.ptr == text.data() + text.size() ? std::optional { value }
                                                                                : std::nullopt;
    }

    std::int64_t seconds(Clock::duration duration)
    {
        return std::chrono::duration_cast<std::chrono::seconds>(duration).count();
    }

    HttpRequest request_for(RemoteFile const& file, DownloadTimes const& times, std::string range)
    {
        HttpRequest request {
            .url = file.url,
            .headers = file.headers,
            .connect_limit = times.connect,
            .silence_limit = times.silence,
            .use_proxy = !is_loopback_url(file.url),
        };
        if (!range.empty())
            request.headers.push_back("Range: bytes=" + std::move(range));
        return request;
    }

    std::unexpected<DownloadError> wrong_begin(std::optional<std::uint64_t> begin, std::uint64_t expected)
    {
        return fail(Kind::Failed,
            fmt::format("server returned Content-Range starting at {}, expected {}",
                begin ? fmt::format("Some({})", *begin) : "None", expected));
    }

    std::unexpected<DownloadError> wrong_length(std::uint64_t length, std::uint64_t expected)
    {
        return fail(Kind::Failed, fmt::format("server advertises {} bytes, expected {}", length, expected));
    }

    DownloadResult<> check_answer_for(RemoteFile const& file, HttpAnswer const& answer)
    {
        if (auto const checked = check_answer(answer); !checked)
            return checked;
        if (!file.etag.empty() && plain_etag(header_text(answer, "etag")) != file.etag)
            return fail(Kind::Changed, "the file has changed on the server");
        return {};
    }

    // Does the request. What `head` or `data` fail with ends it, and is the result.
    DownloadResult<> receive(HttpRequest const& request, std::function<DownloadResult<>(HttpAnswer const&)> const& head,
        std::function<DownloadResult<>(std::span<char const>)> const& data, DownloadReporter& reporter,
        std::stop_token const& stop)
    {
        DownloadResult<> result;
        auto const keep = [&](DownloadResult<> step) {
            result = std::move(step);
            return result.has_value();
        };
        auto const answer = http_request(request,
            {
                .head = [&](HttpAnswer const& answer) { return keep(head(answer)); },
                .data = [&](std::span<char const> piece) { return keep(data(piece)); },
                .tick = [&] { reporter.tick(); },
            },
            stop);
        if (result && !answer)
            return std::unexpected(request_failure(answer.error(), request.url, request.silence_limit));
        return result;
    }

    // One piece of a file. Its memory goes back to the system: what malloc() gave for it would mostly stay with us.
    class Piece {
    public:
        Piece()
            : m_bytes(static_cast<char*>(
                ::mmap(nullptr, range_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)))
        {
            if (m_bytes == MAP_FAILED)
                throw std::bad_alloc {};
        }
        Piece(Piece const&) = delete;
        Piece& operator=(Piece const&) = delete;
        ~Piece() { ::munmap(m_bytes, range_size); }

        std::size_t size() const { return m_size; }
        std::span<char const> bytes() const { return { m_bytes, m_size }; }
        void clear() { m_size = 0; }
        void append(std::span<char const> more) // There must be room.
        {
            std::ranges::copy(more, m_bytes + m_size);
            m_size += more.size();
        }

    private:
        char* m_bytes;
        std::size_t m_size = 0;
    };

    // Several streams that fill one file. Each holds its piece in memory until the file has come to it, then writes as
    // it receives.
    class Streams {
    public:
        Streams(RemoteFile const& remote, ArrivingFile& file, DownloadReporter& reporter, DownloadTimes const& times,
            std::stop_token const& stop)
            : m_remote(remote)
            , m_file(file)
            , m_reporter(reporter)
            , m_times(times)
            , m_next(file.size())
            , m_outer_stop(stop, [this] { m_stop.request_stop(); })
        {
        }

        // Gives nothing if the server sends no ranges.
        std::optional<DownloadResult<>> run(int count)
        {
            std::vector<Thread> others;
            for (int i = 1; i < count; ++i) {
                if (auto thread = start_thread("model-download", [this](auto) { serve(); })) // Fewer do as well.
                    others.push_back(std::move(*thread));
            }
            serve();
            others.clear(); // Waits for them.
            if (m_no_ranges)
                return {};
            return m_result;
        }

    private:
        void serve()
        {
            try {
                Piece held;
                for (;;) {
                    std::unique_lock lock { m_mutex };
                    auto const begin = m_next;
                    if (!m_result || begin >= *m_remote.size)
                        return;
                    m_next = std::min(begin + range_size, *m_remote.size);
                    auto const end = m_next;
                    lock.unlock();
                    if (auto const fetched = fetch(begin, end, held); !fetched)
                        return give_up(fetched.error());
                }
            } catch (std::exception const& exception) { // The others would wait for this piece for ever.
                give_up({ Kind::Failed, exception.what() });
            }
        }

        void give_up(DownloadError error)
        {
            std::lock_guard const lock { m_mutex };
            if (m_result)
                m_result = std::unexpected(std::move(error));
            m_stop.request_stop();
        }

        DownloadResult<> fetch(std::uint64_t begin, std::uint64_t end, Piece& held)
        {
            held.clear();
            auto position = begin; // of what is held
            auto const write_if_next = [&]() -> DownloadResult<> {
                if (m_file.size() != position || held.size() == 0)
                    return {};
                auto written = m_file.append(held.bytes());
                position += held.size();
                held.clear();
                std::lock_guard const lock { m_mutex };
                m_changed.notify_all();
                return written;
            };
            auto const head = [&](HttpAnswer const& answer) -> DownloadResult<> {
                if (auto const checked = check_answer_for(m_remote, answer); !checked)
                    return checked;
                if (answer.status != 206) {
                    m_no_ranges = true;
                    return fail(Kind::Failed, "server knows no ranges");
                }
                if (auto const range = parse_content_range(answer); range.begin != begin)
                    return wrong_begin(range.begin, begin);
                if (answer.length && *answer.length != end - begin)
                    return wrong_length(*answer.length, end - begin);
                return {};
            };
            auto const data = [&](std::span<char const> piece) -> DownloadResult<> {
                if (piece.size() > end - position - held.size())
                    return wrong_length(position + held.size() + piece.size() - begin, end - begin);
                held.append(piece);
                m_reporter.add(piece.size());
                return write_if_next();
            };
            auto const request = request_for(m_remote, m_times, fmt::format("{}-{}", begin, end - 1));
            if (auto const received = receive(request, head, data, m_reporter, m_stop.get_token()); !received)
                return received;
            if (position + held.size() != end)
                return wrong_length(position + held.size() - begin, end - begin);

            std::unique_lock lock { m_mutex };
            if (!m_changed.wait(lock, m_stop.get_token(), [&] { return m_file.size() >= position; }))
                return fail(Kind::Cancelled, "cancelled");
            lock.unlock();
            return write_if_next();
        }

        RemoteFile const& m_remote;
        ArrivingFile& m_file; // Written by the stream whose piece comes next, and no other.
        DownloadReporter& m_reporter;
        DownloadTimes const& m_times;

        std::mutex m_mutex;
        std::condition_variable_any m_changed; // The file has grown.
        std::uint64_t m_next;                  // The piece that nobody fetches yet begins here.
        DownloadResult<> m_result;             // the first failure
        std::atomic<bool> m_no_ranges = false;
        std::stop_source m_stop;
        std::stop_callback<std::function<void()>> m_outer_stop;
    };

}

std::string_view header_text(HttpAnswer const& answer, char const* name)
{
    auto const found = answer.headers.find(name);
    return found == answer.headers.end() ? "" : trim(found->second);
}

std::optional<std::uint64_t> header_number(HttpAnswer const& answer, char const* name)
{
    return number(header_text(answer, name));
}

std::string plain_etag(std::string_view text)
{
    if (text.starts_with("W/"))
        text.remove_prefix(2);
    if (text.size() >= 2 && text.starts_with('"') && text.ends_with('"'))
        text = text.substr(1, text.size() - 2);
    bool const is_plain = text.size() <= 200 && !text.starts_with('.') && std::ranges::all_of(text, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '_'
            || c == '.';
    });
    return is_plain ? std::string { text } : "";
}

DownloadResult<> check_answer(HttpAnswer const& answer)
{
    if (answer.status / 100 != 2) {
        constexpr int refusals[] = { 401, 403, 404, 410 };
        bool const refused = std::ranges::find(refusals, answer.status) != std::end(refusals);
        DownloadError error { refused ? Kind::Refused : Kind::Failed,
            fmt::format("server returned HTTP {} {}", answer.status, reason_phrase(answer.status)) };
        if (auto const wait = header_number(answer, "retry-after"))
            error.retry_after = std::chrono::seconds(std::min<std::uint64_t>(*wait, 3600));
        return std::unexpected(std::move(error));
    }
    if (to_ascii_lower(header_text(answer, "content-type")).starts_with("text/html"))
        return fail(Kind::Failed, "server sent a web page");
    return {};
}

DownloadError request_failure(HttpError const& error, std::string_view url, Clock::duration silence_limit)
{
    if (error.cause == HttpError::Cause::Cancelled)
        return { Kind::Cancelled, "cancelled" };
    if (error.cause != HttpError::Cause::TimedOut || error.stage == HttpError::Stage::Connect)
        return { Kind::Failed, error.message };
    if (error.stage == HttpError::Stage::Body)
        return { Kind::Stalled, fmt::format("transfer stalled: no data for {}s", seconds(silence_limit)) };
    return { Kind::Stalled,
        fmt::format("no response within {}s from {}", seconds(silence_limit), url.substr(0, url.find_first_of("?#"))) };
}

ContentRange parse_content_range(HttpAnswer const& answer)
{
    auto text = header_text(answer, "content-range");
    if (!text.starts_with("bytes"))
        return {};
    text = trim(text.substr(5));
    auto const slash = std::min(text.find('/'), text.size());
    return { number(text.substr(0, text.find('-'))), number(text.substr(std::min(slash + 1, text.size()))) };
}

DownloadResult<> fetch_rest(RemoteFile const& remote, ArrivingFile& file, DownloadReporter& reporter,
    DownloadTimes const& times, std::stop_token const& stop)
{
    auto const existing = file.size();
    auto total = remote.size;
    bool is_whole = false;
    auto const head = [&](HttpAnswer const& answer) -> DownloadResult<> {
        if (answer.status == 416 && existing > 0) {
            is_whole = !remote.size && remote.has_digest;
            if (is_whole)
                return {};
            file.clear();
            return fail(Kind::Failed, "server object ends before the expected size (HTTP 416)");
        }
        if (auto const checked = check_answer_for(remote, answer); !checked)
            return checked;
        // Anything but the part that we asked for is the whole file.
        bool const continues = existing > 0 && answer.status == 206;
        if (continues) {
            if (auto const range = parse_content_range(answer); range.begin != existing) {
                file.clear();
                return wrong_begin(range.begin, existing);
            }
        }
        auto const length
            = answer.length ? std::optional { *answer.length + (continues ? existing : 0) } : std::nullopt;
        if (remote.size && length && length != remote.size)
            return wrong_length(*length, *remote.size);
        total = remote.size ? remote.size : length;
        if (!continues)
            file.clear();
        reporter.begin(file.size(), total.value_or(0));
        return total ? file.reserve(*total) : DownloadResult<> {};
    };
    auto const data = [&](std::span<char const> piece) -> DownloadResult<> {
        if (is_whole)
            return {}; // Words about the error.
        if (total && piece.size() > *total - file.size()) {
            file.clear();
            return fail(Kind::Failed, fmt::format("server sent more than the expected {} bytes", *total));
        }
        reporter.add(piece.size());
        return file.append(piece);
    };
    auto const request = request_for(remote, times, existing > 0 ? fmt::format("{}-", existing) : std::string {});
    if (auto const received = receive(request, head, data, reporter, stop); !received)
        return received;
    reporter.finish();
    if (total && file.size() != *total) {
        auto const got = file.size();
        file.clear();
        return fail(Kind::Failed, fmt::format("download incomplete: expected {} bytes, got {}", *total, got));
    }
    return {};
}

DownloadResult<> fetch_rest_over(int streams, RemoteFile const& remote, ArrivingFile& file, DownloadReporter& reporter,
    DownloadTimes const& times, std::stop_token const& stop)
{
    if (streams > 1 && *remote.size > file.size() + range_size) {
        if (auto const reserved = file.reserve(*remote.size); !reserved)
            return reserved;
        reporter.begin(file.size(), *remote.size);
        if (auto const fetched = Streams(remote, file, reporter, times, stop).run(streams)) {
            if (*fetched)
                reporter.finish();
            return *fetched;
        }
    }
    return fetch_rest(remote, file, reporter, times, stop);
}

}
