#include "src/models/models_folder.h"

#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/base/text.h"
#include "src/models/gguf.h"
#include "src/models/model_table.h"

#include <set>

namespace sorvek {

namespace {

    namespace fs = std::filesystem;

    constexpr std::string_view log_target = "tarvo_app_lib::managers::model";

    // "my-model_v2" is "My Model V2".
    std::string display_name(std::string_view stem)
    {
        std::string name;
        bool in_word = false;
        while (!stem.empty()) {
            auto const from_here = stem;
            auto const c = take_code_point(stem);
            if (c == '-' || c == '_' || is_white_space(c)) {
                in_word = false;
            } else if (in_word) {
                append_code_point(name, c);
            } else {
                name.append(name.empty() ? "" : " ")
                    .append(to_upper(from_here.substr(0, from_here.size() - stem.size())));
                in_word = true;
            }
        }
        return name;
    }

    ModelInfo custom_model(fs::path const& path, std::string stem)
    {
        auto const filename = path.filename().string();
        std::error_code error;
        auto const size = fs::file_size(path, error);
        if (error)
            log_warn(log_target, "Failed to get metadata for {}: {}", filename, error.message());
        auto const metadata
            = filename.ends_with(".gguf") ? read_gguf_metadata(path).value_or(GgufMetadata {}) : GgufMetadata {};

        ModelInfo model {
            .id = std::move(stem),
            .name = std::string { trim(metadata.name.value_or("")) },
            .description = "Not officially supported",
            .filename = filename,
            .source = LocalSource {},
            .size_mb = error ? 0 : size >> 20,
            .is_downloaded = true,
            .is_custom = true,
        };
        if (model.name.empty())
            model.name = display_name(model.id);
        set_capabilities(model, metadata);
        if (filename == shipped_model_filename) {
            model.description = "Comes with Sorvek";
            model.is_custom = false;
            if (auto const* same = find_catalog_model(shipped_model_id)) {
                model.accuracy_score = same->accuracy_score;
                model.speed_score = same->speed_score;
            }
        }
        return model;
    }

}

Result<> discover_models_dir_models(fs::path const& models_dir, ModelTable& table)
{
    auto const names = list_folder(models_dir);
    if (!names)
        return names.error().kind == Error::Kind::NotFound ? Result<> {} : std::unexpected(names.error());

    std::set<std::string> known_files;
    for (auto const& [id, model] : table)
        known_files.insert(model.filename);

    for (auto const& filename : *names) {
        std::error_code ignored;
        auto const dot = filename.rfind('.');
        auto const extension = std::string_view { filename }.substr(std::min(dot, filename.size()));
        if ((extension != ".gguf" && extension != ".bin") || filename.starts_with('.') || !is_valid_utf8(filename)
            || !fs::is_regular_file(models_dir / filename, ignored) || known_files.contains(filename)
            || is_helper_file(filename))
            continue;

        if (auto model = model_info_of_catalog_file(filename)) {
            if (table.contains(model->id))
                continue;
            log_info(log_target, "Discovered catalog quant in models dir: {} ({})", model->id, filename);
            table.emplace(model->id, std::move(*model));
        } else {
            auto custom = custom_model(models_dir / filename, filename.substr(0, dot));
            if (table.contains(custom.id)) // "small" is an older model, or there is a small.bin beside small.gguf.
                custom.id = filename;
            log_info(log_target, "Discovered custom ostrel model: {} ({}, {} MB, streaming={})", custom.id, filename,
                custom.size_mb, custom.supports_streaming);
            table.emplace(custom.id, std::move(custom));
        }
    }
    return {};
}

}
