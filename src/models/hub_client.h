#pragma once
#include "src/models/transfer.h"

#include <filesystem>

namespace sorvek {

// A client of the model hub, or of any web server that has the files under the same paths and gives each an ETag. What
// it fetches lies where other programs of this user find it too:
//
//     models--org--name/blobs/ETAG                 the file; ".incomplete" follows while it arrives
//     models--org--name/snapshots/COMMIT/FILE      a link to it
//     .locks/models--org--name/ETAG.lock           held by the program that fetches it
struct HubAccess {
    std::string address;         // without a slash at its end
    std::filesystem::path cache; // the root of the cache
    std::string token {};        // The user's own, for the hub alone. May be empty.
    bool is_users_own = false;   // It may have other files than the catalog knows: its own digests count.

    // What the environment and the user's files say now. Fails if no header can carry the token.
    static DownloadResult<HubAccess> of_program();
};

struct HubFile {
    std::string repo_id;  // "org/name"
    std::string revision; // a commit
    std::string filename;
    std::string sha256 {}; // Empty: whatever the hub has under that name.
};

struct HubAttempt {
    DownloadResult<> result;
    std::uint64_t progress = 0; // by so many bytes there is more of the file on the disk than before
};

// Tries once to bring a file into the cache. What it has when it fails is where the next try goes on. Waits while
// another program fetches the same file, and then uses that. Blocks.
HubAttempt download_from_hub(
    HubAccess const&, HubFile const&, int streams, DownloadReporter&, DownloadTimes const&, std::stop_token const&);

}
