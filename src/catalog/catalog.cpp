#include "src/catalog/catalog.h"

#include "libs/base/record.h"
#include "src/catalog/catalog_text.h"
#include "src/languages/language_codes.h"

#include <set>
#include <stdexcept>

#include <fmt/format.h>

namespace sorvek {

static constexpr std::uint32_t supported_schema = 2;

// Only what the program reads is described. The rest of the document is for the pages and for people.
template<>
Type const& type_of<CatalogCaps>()
{
    static constexpr Field fields[] = {
        field<&CatalogCaps::streaming>("streaming", "", Field::Required),
        field<&CatalogCaps::translate>("translate", "", Field::Required),
        field<&CatalogCaps::language_detection>("languageDetection", "", Field::Required),
        field<&CatalogCaps::timestamps>("timestamps", ""),
    };
    static constexpr Type type = record<CatalogCaps>("CatalogCaps", "", fields);
    return type;
}

template<>
Type const& type_of<CatalogFile>()
{
    static constexpr Field fields[] = {
        field<&CatalogFile::filename>("filename", "", Field::Required),
        field<&CatalogFile::size>("size", "", Field::Required),
        field<&CatalogFile::sha256>("sha256", "", Field::Required),
    };
    static constexpr Type type = record<CatalogFile>("CatalogFile", "", fields);
    return type;
}

template<>
Type const& type_of<CatalogModel>()
{
    static constexpr Field fields[] = {
        field<&CatalogModel::id>("id", "", Field::Required),
        field<&CatalogModel::name>("name", "", Field::Required),
        field<&CatalogModel::description>("description", "", Field::Required),
        field<&CatalogModel::repository>("repository", "", Field::Required),
        field<&CatalogModel::revision>("revision", "", Field::Required),
        field<&CatalogModel::family>("family", "", Field::Required),
        field<&CatalogModel::languages>("languages", "", Field::Required),
        field<&CatalogModel::capabilities>("capabilities", "", Field::Required),
        field<&CatalogModel::quant>("quant", "", Field::Required),
        field<&CatalogModel::role>("role", "", Field::Required),
        field<&CatalogModel::min_engine>("minEngine", ""),
        field<&CatalogModel::files>("files", "", Field::Required),
    };
    static constexpr Type type = record<CatalogModel>("CatalogModel", "", fields);
    return type;
}

template<>
Type const& type_of<AccuracyCell>()
{
    static constexpr Field fields[] = { field<&AccuracyCell::error>("error", "", Field::Required) };
    static constexpr Type type = record<AccuracyCell>("AccuracyCell", "", fields);
    return type;
}

template<>
Type const& type_of<Performance>()
{
    static constexpr Field fields[] = {
        field<&Performance::accelerated>("accelerated", ""),
        field<&Performance::cpu>("cpu", ""),
    };
    static constexpr Type type = record<Performance>("Performance", "", fields);
    return type;
}

template<>
Type const& type_of<ModelResults>()
{
    static constexpr Field fields[] = {
        field<&ModelResults::accuracy>("accuracy", ""),
        field<&ModelResults::performance>("performance", ""),
    };
    static constexpr Type type = record<ModelResults>("ModelResults", "", fields);
    return type;
}

template<>
Type const& type_of<ModelCatalog>()
{
    static constexpr Field fields[] = {
        field<&ModelCatalog::schema>("schema", "", Field::Required),
        field<&ModelCatalog::ostrel>("ostrel", "", Field::Required),
        field<&ModelCatalog::language_detector>("languageDetector", ""),
        field<&ModelCatalog::models>("models", "", Field::Required),
        field<&ModelCatalog::results>("results", ""),
    };
    static constexpr Type type = record<ModelCatalog>("ModelCatalog", "", fields);
    return type;
}

CatalogFile const* CatalogModel::selected_file() const
{
    auto const found = files.find(quant);
    return found == files.end() ? nullptr : &found->second;
}

ModelCatalog parse_model_catalog(std::string_view text)
{
    auto catalog = parse_json<ModelCatalog>(text);
    if (!catalog) {
        throw std::logic_error(
            fmt::format("bundled catalog.json is valid JSON matching the catalog schema: {}", catalog.error().message));
    }
    if (catalog->schema != supported_schema) {
        throw std::logic_error(fmt::format("bundled catalog.json has an unsupported schema: found {}, expected {}",
            catalog->schema, supported_schema));
    }
    return std::move(*catalog);
}

std::optional<LanguageDetectorSource> find_language_detector_source(ModelCatalog const& catalog)
{
    for (auto const& model : catalog.models) {
        if (model.id != catalog.language_detector || model.role != "langid")
            continue;
        auto const* file = model.selected_file();
        if (!file)
            return std::nullopt;
        return LanguageDetectorSource {
            .repository = model.repository,
            .revision = model.revision,
            .filename = file->filename,
            .sha256 = file->sha256,
            .languages = model.languages,
            .size = file->size,
        };
    }
    return std::nullopt;
}

ModelCatalog const& model_catalog()
{
    static auto const catalog = parse_model_catalog(catalog_text());
    return catalog;
}

std::optional<LanguageDetectorSource> const& language_detector_source()
{
    static auto const source = find_language_detector_source(model_catalog());
    return source;
}

bool is_catalog_language(std::string_view code)
{
    static auto const languages = [] {
        std::set<std::string, std::less<>> codes;
        for (auto const& model : model_catalog().models) {
            if (model.role != "asr")
                continue;
            for (auto const& language : model.languages)
                codes.insert(normalize_language_code(language));
        }
        return codes;
    }();
    return languages.contains(code);
}

}
