#include "src/language_detection/language_detector.h"

#include "engine/tests/language_model.h"
#include "libs/base/child.h"
#include "libs/platform/folders.h"
#include "src/settings/settings.h"
#include "src/sound_files/tests/spoken.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {

    TEST(LanguageDetector, HearsTheLanguageOrTakesTheFavourite)
    {
        TemporaryFolder const folder;
        std::filesystem::create_directory(folder / "model");
        write_file(folder / "model" / "model.onnx", language_model()).value();
        auto const model = folder / "langid.gguf";
        auto packer = Child::start(executable_folder().parent_path() / "pack_model",
            { model, "--set", "general.architecture=langid", "--set", "stt.langid.labels=[de,iw,fr]",
                folder / "model" });
        ASSERT_TRUE(packer.value().wait()->success());
        write_file(folder / "damaged.gguf", "GGUF").value();

        auto speech = speak("my friend lives in new york");
        for (auto& sample : speech)
            sample += 0.1F; // That model wants it.
        TranscriptLanguage const favourite { "fr", LanguageSource::Fallback };
        struct Case {
            char const* name;
            std::optional<std::filesystem::path> model;
            std::span<float const> recording;
            TranscriptLanguage heard;
            bool model_detects = false;
        };
        Case const cases[] = {
            { "speech", model, speech, { "he", LanguageSource::Detected } },
            { "half a word", model, std::span { speech }.first(8'000), favourite },
            { "no model", {}, speech, favourite },
            { "a damaged model", folder / "damaged.gguf", speech, favourite },
            { "the speech model can do it", {}, speech, { {}, LanguageSource::Fallback }, true },
            { "speech again", model, speech, { "he", LanguageSource::Detected } },
        };
        LanguageDetector detector;
        for (auto const& c : cases) {
            language_plan::Detect const plan { { "fr", "he" }, { "fr", "iw" }, c.model_detects };
            EXPECT_EQ(detector.detect(c.model, plan, AppSettings {}, c.recording), c.heard) << c.name;
            detector.unload();
        }
    }

}
}
