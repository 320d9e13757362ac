#include "src/models/hub_cache.h"

#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/platform/folders.h"
#include "src/models/gguf.h"
#include "src/models/model_table.h"
#include "src/start/environment.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <utility>

namespace sorvek {

namespace {

    namespace fs = std::filesystem;

    constexpr std::string_view log_target = "tarvo_app_lib::managers::model";
    constexpr std::string_view repository_prefix = "models--";
    constexpr std::string_view gguf_extension = ".gguf";

    std::string replace_all(std::string_view text, std::string_view from, std::string_view to)
    {
        std::string result;
        for (auto at = text.find(from); at != text.npos; at = text.find(from)) {
            result.append(text.substr(0, at)).append(to);
            text.remove_prefix(at + from.size());
        }
        return result.append(text);
    }

    // The commit that a name such as "main" stands for. Other programs write these files: a text that isn't one plain
    // name would lead out of the folder with the snapshots.
    std::optional<std::string> read_refs_file(fs::path const& refs, std::string_view revision)
    {
        auto const text = read_file(refs / revision, 4096);
        if (!text)
            return std::nullopt;
        std::string commit { trim(*text) };
        if (commit.empty() || commit == "." || commit == ".."
            || commit.find_first_of(std::string_view { "/\0", 2 }) != commit.npos)
            return std::nullopt;
        return commit;
    }

    // The names in a folder that can be names of models. None if the folder can't be read, which is worth a warning
    // unless it is simply missing.
    std::vector<std::string> list_or_warn(fs::path const& folder)
    {
        auto names = list_folder(folder);
        if (!names) {
            if (names.error().kind != Error::Kind::NotFound)
                log_warn(
                    log_target, "Couldn't list HF snapshots at {}: {}", folder.string(), names.error().full_text());
            return {};
        }
        std::erase_if(*names, [](std::string const& name) { return !is_valid_utf8(name); });
        return std::move(*names);
    }

    // Empty for a user without a home.
    std::optional<fs::path> hub_folder(char const* hf_home)
    {
        if (hf_home && *hf_home)
            return fs::path { hf_home } / "hub";
        if (auto const home = home_folder())
            return *home / ".cache/huggingface/hub";
        return {};
    }

}

std::vector<fs::path> const& hf_cache_roots()
{
    static auto const roots = [] {
        std::vector<fs::path> folders;
        auto const add = [&](char const* hf_home) {
            if (auto folder = hub_folder(hf_home); folder && std::ranges::find(folders, *folder) == folders.end())
                folders.push_back(std::move(*folder));
        };
        add(std::getenv("HF_HOME"));
        if (portable_folder())
            add(original_hf_home() ? original_hf_home()->c_str() : nullptr);
        return folders;
    }();
    return roots;
}

std::string hub_repository_folder(std::string_view repo_id)
{
    return std::string { repository_prefix } + replace_all(repo_id, "/", "--");
}

HubCache::HubCache(std::vector<fs::path> roots)
    : m_roots(std::move(roots))
{
}

std::vector<HubCache::Repository> const& HubCache::repositories(std::string_view repo_id)
{
    if (auto const known = m_repositories.find(repo_id); known != m_repositories.end())
        return known->second;

    std::vector<Repository> repositories;
    for (auto const& root : m_roots) {
        Repository repository { root / hub_repository_folder(repo_id), {} };
        auto const folder = repository.folder / "snapshots";
        for (auto& name : list_or_warn(folder)) {
            std::error_code ignored;
            if (fs::is_directory(folder / name, ignored))
                repository.snapshots.push_back(std::move(name));
        }
        repositories.push_back(std::move(repository));
    }
    return m_repositories.emplace(repo_id, std::move(repositories)).first->second;
}

std::vector<fs::path> HubCache::snapshots(std::string_view repo_id, std::string_view revision)
{
    std::vector<std::pair<int, fs::path>> ranked;
    for (auto const& repository : repositories(repo_id)) {
        if (repository.snapshots.empty())
            continue;
        auto const commit = read_refs_file(repository.folder / "refs", revision);
        auto const main_commit = read_refs_file(repository.folder / "refs", "main");
        for (auto const& name : repository.snapshots) {
            int const rank = name == revision || name == commit ? 0 : name == main_commit ? 1 : 2;
            ranked.emplace_back(rank, repository.folder / "snapshots" / name);
        }
    }
    std::ranges::stable_sort(ranked, {}, &std::pair<int, fs::path>::first); // Roots and names are in order already.

    std::vector<fs::path> folders;
    for (auto& [rank, folder] : ranked)
        folders.push_back(std::move(folder));
    return folders;
}

std::vector<fs::path> HubCache::file_candidates(
    std::string_view repo_id, std::string_view revision, std::string_view filename)
{
    auto paths = snapshots(repo_id, revision);
    std::erase_if(paths, [&](fs::path& path) {
        path /= filename;
        std::error_code ignored;
        return !fs::is_regular_file(path, ignored) && !fs::is_symlink(path, ignored);
    });
    return paths;
}

std::optional<fs::path> HubCache::find_file(
    std::string_view repo_id, std::string_view revision, std::string_view filename)
{
    for (auto& path : file_candidates(repo_id, revision, filename)) {
        std::error_code ignored;
        if (fs::is_regular_file(path, ignored))
            return std::move(path);
    }
    return std::nullopt;
}

namespace {

    ModelInfo hub_model(std::string id, std::string const& repo_id, fs::path const& path, GgufMetadata const& metadata)
    {
        auto const filename = path.filename().string();
        std::error_code error;
        auto const size = fs::file_size(path, error);
        ModelInfo model {
            .id = std::move(id),
            .name = std::string { trim(metadata.name.value_or("")) },
            .description = fmt::format("From Hugging Face cache: {}", repo_id),
            .filename = filename,
            .source = HuggingFaceSource { repo_id, path.parent_path().filename().string() },
            .size_mb = error ? 0 : size >> 20,
            .is_downloaded = true,
        };
        if (model.name.empty()) {
            model.name = filename;
            while (model.name.ends_with(gguf_extension))
                model.name.resize(model.name.size() - gguf_extension.size());
        }
        set_capabilities(model, metadata);
        return model;
    }

    // The record of a model file in the cache. Empty when it isn't a speech model.
    std::optional<ModelInfo> describe_hub_file(std::string const& id, std::string const& repo_id, fs::path const& path)
    {
        if (auto model = model_info_of_catalog_file(path.filename().string(), repo_id)) {
            log_info(log_target, "Discovered catalog quant in HF cache: {} ({})", id, repo_id);
            return model;
        }
        auto const metadata = read_gguf_metadata(path, GgufWanted::SpeechModel);
        if (!metadata)
            return std::nullopt;
        log_info(log_target, "Discovered HF cache model: {} ({})", id, repo_id);
        return hub_model(id, repo_id, path, *metadata);
    }

}

void discover_hf_cache_models(std::vector<fs::path> const& roots, ModelTable& table)
{
    // A file that the table has from its repository may have another id there.
    std::set<std::pair<std::string, std::string>> known_files;
    for (auto const& [id, model] : table) {
        if (auto const* source = std::get_if<HuggingFaceSource>(&model.source))
            known_files.emplace(source->repo_id, model.filename);
    }

    for (auto const& root : roots) {
        HubCache cache { { root } };
        for (auto const& name : list_or_warn(root)) {
            if (!name.starts_with(repository_prefix))
                continue;
            auto const repo_id = replace_all(std::string_view { name }.substr(repository_prefix.size()), "--", "/");
            for (auto const& snapshot : cache.snapshots(repo_id, "main")) {
                for (auto const& filename : list_or_warn(snapshot)) {
                    auto const id = fmt::format("{}/{}", repo_id, filename);
                    std::error_code ignored;
                    if (!filename.ends_with(gguf_extension) || is_helper_file(filename)
                        || !fs::is_regular_file(snapshot / filename, ignored)
                        || known_files.contains({ repo_id, filename }) || table.contains(id))
                        continue;
                    if (auto model = describe_hub_file(id, repo_id, snapshot / filename))
                        table.emplace(id, std::move(*model));
                }
            }
        }
    }
}

}
