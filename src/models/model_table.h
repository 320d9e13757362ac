#pragma once
#include "src/models/gguf.h"
#include "src/models/model_info.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string_view>

namespace sorvek {

struct CatalogModel;
struct ModelResults;

// The models that the program knows without looking at the disk. Any thread may read these tables; those made from the
// catalog are made at the first call.

struct CatalogModelFile {
    std::string filename;
    std::string quant;
    std::uint64_t size = 0; // in bytes
};

// One speech model of the catalog, with the scores that it is ranked by.
struct CatalogModelEntry {
    HuggingFaceSource source;
    std::string catalog_id;
    std::string id; // repository, "/" and name of the default file
    std::string name;
    std::string description;
    std::vector<CatalogModelFile> files;      // the largest first
    GgufMetadata metadata;                    // as the file itself would say
    std::string quant;                        // of the default file
    std::optional<std::uint32_t> position {}; // among the featured models
    float speed_score = 0;
    float accuracy_score = 0;
    bool recommended = false;

    CatalogModelFile const* default_file() const; // Null without files.
    CatalogModelFile const* find_file(std::string_view filename) const;
};
std::vector<CatalogModelEntry> const& catalog_model_table();                           // in the catalog's order
CatalogModelEntry const* find_catalog_model(std::string_view catalog_id);              // Null if there is none.
CatalogModelEntry build_catalog_model_entry(CatalogModel const&, ModelResults const*); // The results may be null.

// Where a model stands in the list, the first place being the lowest number. Every model that isn't featured gives the
// largest one.
std::uint32_t catalog_position(std::string_view model_id);

// Whether the file is one of a catalog model's, but not the one that the program would download.
bool is_non_default_quant(std::string_view repo_id, std::string_view filename);

// The record of a catalog model with one of its files. Without a file it stands for the model itself.
ModelInfo model_info_from_catalog(CatalogModelEntry const&, CatalogModelFile const*, bool is_downloaded);

// The record of a file that is on the disk, if it is one of the catalog's: by its name alone, or also by its
// repository.
std::optional<ModelInfo> model_info_of_catalog_file(std::string_view filename, std::string_view repo_id = {});

// Whether the file is that of a catalog model which does something else than transcribe, such as telling speakers
// apart.
bool is_helper_file(std::string_view filename);

// Fills in what a model can do, from what its file says.
void set_capabilities(ModelInfo&, GgufMetadata const&);

// Both scripts of Chinese are one language to choose. Repeated codes are dropped; all others stay as they are.
std::vector<std::string> normalize_model_languages(std::span<std::string const>);

// Older models, downloaded from a fixed address.
std::vector<ModelInfo> legacy_models();

// Models of earlier versions that a catalog model has replaced. Their files may still lie in the models folder.
struct RetiredModelEntry {
    std::string_view id;
    std::string_view name;
    std::array<std::string_view, 2> files; // or folders; the second may be empty
    std::string_view replacement_repo;
    std::uint64_t size_mb;
};
std::span<RetiredModelEntry const> retired_models();
bool any_model_file_exists(std::filesystem::path const& models_dir, std::span<std::string_view const> names);

}
