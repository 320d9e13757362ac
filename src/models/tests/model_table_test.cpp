#include "src/models/model_table.h"

#include "libs/base/tests/temporary_folder.h"
#include "src/catalog/catalog.h"

#include <algorithm>
#include <fstream>
#include <limits>

#include <gtest/gtest.h>

using namespace sorvek;

TEST(ModelTable, HoldsTheModelsOfTheCatalog)
{
    auto const& table = catalog_model_table();
    EXPECT_EQ(table.size(), 78u);
    EXPECT_EQ(table.front().name, "Cohere Transcribe 2");

    std::string const best = "sorvek/parakeet-unified-en-0.6b-gguf/parakeet-unified-en-0.6b-Q8_0.gguf";
    auto const entry = std::ranges::find(table, best, &CatalogModelEntry::id);
    ASSERT_NE(entry, table.end());
    EXPECT_EQ(entry->speed_score, 0.96F);
    EXPECT_EQ(entry->accuracy_score, 0.77F);
    EXPECT_TRUE(entry->recommended);
    EXPECT_EQ(catalog_position(best), 1u);
    EXPECT_EQ(catalog_position("sorvek/parakeet-unified-en-0.6b-gguf/parakeet-unified-en-0.6b-F16.gguf"),
        std::numeric_limits<std::uint32_t>::max());

    EXPECT_TRUE(is_non_default_quant(entry->source.repo_id, "parakeet-unified-en-0.6b-F16.gguf"));
    EXPECT_FALSE(is_non_default_quant(entry->source.repo_id, "parakeet-unified-en-0.6b-Q8_0.gguf"));
    EXPECT_FALSE(is_non_default_quant("sorvek/whisper-tiny-gguf", "parakeet-unified-en-0.6b-F16.gguf"));

    for (auto const& retired : retired_models()) {
        EXPECT_TRUE(std::ranges::any_of(table, [&](auto const& e) {
            return e.source.repo_id == retired.replacement_repo;
        })) << retired.replacement_repo;
    }
}

TEST(ModelTable, DescribesAndScoresAModel)
{
    auto const model = [](std::vector<std::string> languages, CatalogCaps capabilities = {}) {
        CatalogModel m;
        m.repository = "org/x-gguf";
        m.languages = std::move(languages);
        m.capabilities = capabilities;
        m.quant = "Q8_0";
        m.files = { { "F16", { "x-F16.gguf", 200, "" } }, { "Q8_0", { "x-Q8_0.gguf", 100, "" } } };
        return m;
    };
    auto const results
        = [](std::optional<double> accelerated, std::optional<double> cpu, std::string language, double error) {
              return ModelResults { { { std::move(language), { error } } }, { accelerated, cpu } };
          };
    struct Case {
        CatalogModel model;
        std::optional<ModelResults> results;
        char const* description;
        float speed, accuracy;
    };
    Case const cases[] = {
        { model({}), {}, "English speech-to-text.", 0.1F, 0 },
        { model({ "zh-Hans", "zh-Hant" }), results({}, 8, "zh", 0), "Chinese speech-to-text.", 0.63F, 1 },
        { model({ "ja" }, { .timestamps = true }), results(0, 12, "ja", 15), "Japanese speech-to-text with timestamps.",
            0.1F, 0.37F },
        { model({ "IW", "he", "no" }, { true, true, true, true }), results({}, {}, "nb", 5),
            "2-language speech-to-text with translation, auto language detection, streaming, timestamps.", 0.1F, 0 },
        { model({ "de", "en" }), results(8, 1, "en", 15), "2-language speech-to-text.", 0.63F, 0.37F },
    };
    for (auto const& c : cases) {
        auto const entry = build_catalog_model_entry(c.model, c.results ? &*c.results : nullptr);
        EXPECT_EQ(entry.id, "org/x-gguf/x-Q8_0.gguf");
        EXPECT_EQ(entry.description, c.description);
        EXPECT_EQ(entry.speed_score, c.speed) << c.description;
        EXPECT_EQ(entry.accuracy_score, c.accuracy) << c.description;
    }

    // A file other than the default one is a model of its own.
    auto entry = build_catalog_model_entry(model({ "en", "zh-Hans", "zh", "zh-Hant", "en" }), nullptr);
    entry.name = "Base";
    entry.recommended = true;
    auto const info = model_info_from_catalog(entry, entry.find_file("x-F16.gguf"), true);
    EXPECT_EQ(info.id, "org/x-gguf/x-F16.gguf");
    EXPECT_EQ(info.name, "Base (F16)");
    EXPECT_FALSE(info.is_recommended);
    EXPECT_EQ(info.supported_languages, (std::vector<std::string> { "en", "zh" }));
    EXPECT_TRUE(model_info_from_catalog(entry, entry.default_file(), true).is_recommended);
}
