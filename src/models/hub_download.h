#pragma once
#include "src/models/hub_client.h"

#include <vector>

namespace sorvek {

// The same file on another server.
struct DownloadMirror {
    std::string url;
    std::string sha256;
    std::uint64_t size = 0;
};

struct HubDownloadRequest {
    HubFile file;
    std::string label;                   // for the log
    std::vector<DownloadMirror> mirrors; // in order
    int attempts = 4;                    // in a row that bring nothing
};

// Brings a file from the hub into its cache, or from a mirror into the models folder. Tries for as long as there is
// hope.
DownloadResult<> download_hf_model(DownloadResult<HubAccess> const&, std::filesystem::path const& models_dir,
    HubDownloadRequest const&, DownloadReporter&, DownloadTimes const&, std::stop_token const&);

// One try at the hub. The first uses several streams; some networks let only one live.
struct DownloadAttempt {
    int number = 1;
    int streams = 4;
    int limit = 4; // the number of the last
    bool operator==(DownloadAttempt const&) const = default;
};
struct NextAttempt {
    DownloadAttempt attempt;
    Clock::duration pause; // before it
    bool operator==(NextAttempt const&) const = default;
};
// What follows a try that failed, and brought the file forward by so many bytes. Nothing: the hub is of no more use.
std::optional<NextAttempt> next_attempt(
    DownloadAttempt const& failed, DownloadError const&, std::uint64_t progress, Clock::duration pause_unit);

}
