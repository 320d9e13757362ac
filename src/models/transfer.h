#pragma once
#include "libs/platform/http.h"
#include "src/models/arriving_file.h"
#include "src/models/download_progress.h"

namespace sorvek {

// How long a download waits for others. Tests shorten it.
struct DownloadTimes {
    Clock::duration connect = std::chrono::seconds(15);
    Clock::duration silence = std::chrono::seconds(60);
    Clock::duration pause = std::chrono::seconds(1); // after a failure: 2, 4 and 8 times as long
};

// A file on a server.
struct RemoteFile {
    std::string url;
    std::vector<std::string> headers {};
    std::optional<std::uint64_t> size {}; // if it is known from elsewhere
    std::string etag {};                  // If it is known, each answer must have it: files change while they arrive.
    bool has_digest = false;              // which tells whether a file that the server can't continue is whole
};

// Both bring what the file lacks, check each answer against what was asked for, and leave in the file what is right of
// it. Neither looks at the digest. They block; the stop token ends them within milliseconds.

// Over one connection.
DownloadResult<> fetch_rest(
    RemoteFile const&, ArrivingFile&, DownloadReporter&, DownloadTimes const&, std::stop_token const&);
// Over several, each with pieces of 10 MB: many servers limit each connection. Needs the size. Falls back to one where
// there is too little for more, or the server knows no ranges.
DownloadResult<> fetch_rest_over(
    int streams, RemoteFile const&, ArrivingFile&, DownloadReporter&, DownloadTimes const&, std::stop_token const&);

// What an answer other than a file means: a status that says so, or a web page in the file's place.
DownloadResult<> check_answer(HttpAnswer const&);
// The error of a request that came to nothing. Without an answer the address is named, but never its query: that may be
// signed.
DownloadError request_failure(HttpError const&, std::string_view url, Clock::duration silence_limit);
// Empty when the answer has no such header. Names are in lower case.
std::string_view header_text(HttpAnswer const&, char const* name);
std::optional<std::uint64_t> header_number(HttpAnswer const&, char const* name);
// "W/"abc"" is abc. Empty for what can't be the name of a file.
std::string plain_etag(std::string_view header);
// "bytes 100-199/1000": where it begins, and the size of the whole. Both are empty for anything else.
struct ContentRange {
    std::optional<std::uint64_t> begin {};
    std::optional<std::uint64_t> whole {};
};
ContentRange parse_content_range(HttpAnswer const&);

}
