#include "src/catalog/catalog.h"

#include <stdexcept>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace sorvek;

namespace {

std::string catalog_with(std::string_view models, std::string_view more = "")
{
    return fmt::format(R"({{"schema":2,"ostrel":"1","benchmarks":[{{}}],"models":[{}]{}}})", models, more);
}

std::string model(std::string_view id, std::string_view role, std::string_view quant = "F16",
    std::string_view capabilities = R"("streaming":true,"translate":false,"languageDetection":true)",
    std::string_view more = "")
{
    return fmt::format(
        R"({{"id":"{}","name":"n","description":"","repository":"org/{}","revision":"r","family":"f","languages":["en"],)"
        R"("capabilities":{{{}}},"quant":"{}","role":"{}",)"
        R"("files":{{"F16":{{"filename":"old","size":1,"sha256":""}},"F16":{{"filename":"a-F16.gguf","size":5,"sha256":"0f"}}}}{}}})",
        id, id, capabilities, quant, role, more);
}

}

TEST(Catalog, Languages)
{
    for (auto const* known : { "en", "nb", "yue", "he", "fil", "haw" })
        EXPECT_TRUE(is_catalog_language(known)) << known;
    // Only what normalising gives is looked up, and the language detector's further languages can't be transcribed.
    for (auto const* unknown : { "", "EN", "no", "pt-BR", "gv", "xx" })
        EXPECT_FALSE(is_catalog_language(unknown)) << unknown;
}

TEST(Catalog, ReadsItsDocument)
{
    auto const catalog = parse_model_catalog(
        catalog_with(model("a", "asr", "F16", R"("streaming":true,"translate":false,"languageDetection":true)",
                         R"(,"minEngine":null,"extra":[1])"),
            R"(,"results":{"a":{"accuracy":{"en":{"error":7,"ciLower":1}}},"b":{"performance":{"cpu":2.5}}})")
        + " \n");
    ASSERT_EQ(catalog.models.size(), 1u);
    auto const& a = catalog.models.front();
    EXPECT_TRUE(a.capabilities.streaming);
    EXPECT_FALSE(a.capabilities.timestamps);
    EXPECT_FALSE(a.min_engine);
    ASSERT_TRUE(a.selected_file());
    EXPECT_EQ(a.selected_file()->filename, "a-F16.gguf");
    EXPECT_EQ(catalog.results.at("a").accuracy.at("en").error, 7);
    EXPECT_FALSE(catalog.results.at("a").performance.cpu);
    EXPECT_EQ(catalog.results.at("b").performance.cpu, 2.5);
}

TEST(Catalog, RefusesWhatItWasNotMadeFor)
{
    std::pair<std::string, char const*> const cases[] = {
        { "", "bundled catalog.json is valid JSON matching the catalog schema: " },
        { catalog_with("") + "x", "bundled catalog.json is valid JSON matching the catalog schema: " },
        { R"({"schema":2.0,"ostrel":"1","models":[]})", "bundled catalog.json is valid JSON" },
        { R"({"schema":2,"ostrel":"1"})", "missing field `models`" },
        { R"({"schema":3,"ostrel":"1","models":[]})", "bundled catalog.json has an unsupported schema" },
        { catalog_with(model("a", "asr", "F16", R"("streaming":true,"translate":false)")),
            "missing field `languageDetection`" },
        { catalog_with(model("a", "asr", "F16", R"("streaming":true,"translate":false,"languageDetection":true)",
              R"(,"quant":"F16")")),
            "duplicate field `quant`" },
    };
    for (auto const& [text, message] : cases) {
        try {
            parse_model_catalog(text);
            ADD_FAILURE() << text;
        } catch (std::logic_error const& error) {
            EXPECT_THAT(error.what(), testing::HasSubstr(message));
        }
    }
}

TEST(Catalog, LanguageDetector)
{
    auto const& source = language_detector_source();
    ASSERT_TRUE(source);
    EXPECT_EQ(source->filename, "lang-id-voxlingua107-ecapa-F16.gguf");
    EXPECT_EQ(source->languages.size(), 107u);

    auto const repository = [](std::string const& models, char const* named = R"(,"languageDetector":"x")") {
        auto const found = find_language_detector_source(parse_model_catalog(catalog_with(models, named)));
        return found ? found->repository : "none";
    };
    EXPECT_EQ(repository(model("x", "asr") + "," + model("x", "langid")), "org/x");
    EXPECT_EQ(repository(model("x", "langid", "Q8_0") + "," + model("x", "langid")), "none");
    EXPECT_EQ(repository(model("x", "asr")), "none");
    EXPECT_EQ(repository(model("x", "langid"), ""), "none");
}
