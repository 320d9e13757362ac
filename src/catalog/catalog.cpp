#include "src/catalog/catalog.h"

#include "src/catalog/catalog_text.h"
#include "src/language_codes.h"

#include <nlohmann/json.hpp>
#include <set>
#include <stdexcept>

namespace sorvek {

namespace {

    using Json = nlohmann::json;

    std::optional<std::string> optional_text(Json const& object, char const* key)
    {
        auto const found = object.find(key);
        return found == object.end() || found->is_null() ? std::nullopt : std::optional { found->get<std::string>() };
    }

    std::optional<double> optional_number(Json const& object, char const* key)
    {
        auto const found = object.find(key);
        return found == object.end() || found->is_null() ? std::nullopt : std::optional { found->get<double>() };
    }

    CatalogModel read_model(Json const& json)
    {
        CatalogModel model;
        model.id = json.at("id");
        model.name = json.at("name");
        model.description = json.at("description");
        model.repository = json.at("repository");
        model.revision = json.at("revision");
        model.family = json.at("family");
        model.languages = json.at("languages").get<std::vector<std::string>>();
        auto const& capabilities = json.at("capabilities");
        model.capabilities = { capabilities.at("streaming"), capabilities.at("translate"),
            capabilities.at("languageDetection"), capabilities.value("timestamps", false) };
        model.quant = json.at("quant");
        model.role = json.at("role");
        model.min_engine = optional_text(json, "minEngine");
        for (auto const& [quant, file] : json.at("files").items())
            model.files[quant] = { file.at("filename"), file.at("size"), file.at("sha256") };
        return model;
    }

}

CatalogFile const* CatalogModel::selected_file() const
{
    auto const found = files.find(quant);
    return found == files.end() ? nullptr : &found->second;
}

ModelCatalog parse_model_catalog(std::string_view text)
{
    auto const json = Json::parse(text);
    ModelCatalog catalog;
    catalog.schema = json.at("schema");
    if (catalog.schema != 2)
        throw std::logic_error("bundled catalog.json has an unsupported schema: " + std::to_string(catalog.schema));
    catalog.ostrel = json.at("ostrel");
    catalog.language_detector = optional_text(json, "languageDetector");
    for (auto const& model : json.at("models"))
        catalog.models.push_back(read_model(model));
    for (auto const& [id, measured] : json.at("results").items()) {
        auto& results = catalog.results[id];
        for (auto const& [language, cell] : measured.at("accuracy").items())
            results.accuracy[language] = { cell.at("error") };
        auto const& performance = measured.at("performance");
        results.performance = { optional_number(performance, "accelerated"), optional_number(performance, "cpu") };
    }
    return catalog;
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
