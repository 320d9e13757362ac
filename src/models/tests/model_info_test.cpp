#include "src/models/model_table.h"

#include <cmath>

#include <gtest/gtest.h>

using namespace sorvek;

// The command line prints these records, and other programs read them.
TEST(ModelInfo, Json)
{
    EXPECT_EQ(json_text(ModelSource { LocalSource {} }), R"("Local")");
    EXPECT_EQ(
        json_text(ModelSource { UrlSource { "https://a/b", {} } }), R"({"Url":{"url":"https://a/b","sha256":null}})");
    EXPECT_EQ(json_text(ModelSource { HuggingFaceSource { "a/b", "c" } }),
        R"({"HuggingFace":{"repo_id":"a/b","revision":"c"}})");

    auto small = legacy_models().front();
    small.supported_languages = { "en" };
    small.accuracy_score = NAN;
    EXPECT_EQ(json_text(small),
        R"({"id":"small","name":"Whisper Small","description":"Fast and fairly accurate.","filename":"ggml-small.bin",)"
        R"("source":{"Url":{"url":"https://download.sorvek.invalid/models/ggml-small.bin",)"
        R"("sha256":"1be3a9b2063867b937e64e2ec7483364a79917e157fa98c5d94b5c1fffea987b"}},"size_mb":465,"is_downloaded":false,)"
        R"("is_downloading":false,"partial_size":0,"accuracy_score":null,"speed_score":0.85,"supports_translation":true,)"
        R"("is_recommended":false,"supported_languages":["en"],"supports_language_selection":true,"is_custom":false,)"
        R"("supports_streaming":false,"supports_language_detection":true,"unsupported_family":null})");
}
