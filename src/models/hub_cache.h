#pragma once
#include "src/models/model_info.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// The folders in which the model hub's client keeps what it fetched: its own one, and in portable mode also the one
// that other programs of this user share. Downloads go to the first. Never empty.
std::vector<std::filesystem::path> const& hf_cache_roots();

// The folder of a repository within them: "models--org--name".
std::string hub_repository_folder(std::string_view repo_id);

// Finds model files in the hub's cache. It belongs to the client's library, and other programs fill it too:
//
//     models--org--name/refs/main            the commit that "main" stands for
//     models--org--name/snapshots/COMMIT/    the files of a commit, mostly links to blobs
//
// What was seen of a repository is kept, so use one object for one pass over the models and none for longer.
class HubCache {
public:
    explicit HubCache(std::vector<std::filesystem::path> roots);

    // The repository's snapshots, the best first: those of the revision, then of "main", then all others.
    std::vector<std::filesystem::path> snapshots(std::string_view repo_id, std::string_view revision);
    // The places where the file is, or where a link to it was left behind.
    std::vector<std::filesystem::path> file_candidates(
        std::string_view repo_id, std::string_view revision, std::string_view filename);
    // The first that is complete.
    std::optional<std::filesystem::path> find_file(
        std::string_view repo_id, std::string_view revision, std::string_view filename);

private:
    struct Repository {
        std::filesystem::path folder;
        std::vector<std::string> snapshots; // names of folders, in order
    };
    std::vector<Repository> const& repositories(std::string_view repo_id); // one for each root

    std::vector<std::filesystem::path> m_roots;
    std::map<std::string, std::vector<Repository>, std::less<>> m_repositories; // by id
};

// Adds every speech model in the cache that the table doesn't have yet.
void discover_hf_cache_models(std::vector<std::filesystem::path> const& roots, ModelTable&);

}
