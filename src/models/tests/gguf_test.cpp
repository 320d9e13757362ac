#include "src/models/gguf.h"

#include "libs/base/tests/temporary_folder.h"
#include "src/models/tests/gguf_file.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

std::string u64(std::uint64_t value) { return GgufFile::bytes(value); }
std::string u32(std::uint32_t value) { return GgufFile::bytes(value); }

GgufFile whisper() { return GgufFile().text("general.architecture", "whisper"); }

}

TEST(Gguf, ReadsWhatTheFileSays)
{
    GgufMetadata const known { .architecture = "whisper", .unknown_architecture = false };
    auto const with = [&](auto change) {
        auto metadata = known;
        change(metadata);
        return metadata;
    };
    struct Case {
        char const* name;
        GgufFile file;
        GgufMetadata expected;
    };
    Case const cases[] = {
        { "empty", GgufFile(2), {} },
        { "unknown architecture", GgufFile().text("general.architecture", "Whisper"), { .architecture = "Whisper" } },
        { "architecture that is a number", GgufFile().entry("general.architecture", 4, u32(1)), {} },
        { "everything",
            whisper()
                .text("general.name", " A ")
                .text("stt.variant", "small")
                .texts("general.languages", { "en", "de" })
                .entry("stt.capability.streaming", 7, "\1")
                .entry("stt.capability.translate", 0, "\2")
                .entry("stt.capability.lang_detect", 5, u32(0)),
            { " A ", "whisper", "small", { { "en", "de" } }, true, true, false, false } },
        { "flags of other types",
            whisper().entry("stt.capability.streaming", 2, { "\1\0", 2 }).text("stt.capability.translate", "true"),
            known },
        { "languages that are numbers", whisper().entry("general.languages", 9, u32(4) + u64(2) + u32(1) + u32(2)),
            known },
        { "no languages", whisper().texts("general.languages", {}), with([](auto& m) { m.languages.emplace(); }) },
        { "the later value counts", whisper().text("general.name", "a").text("general.name", "b"),
            with([](auto& m) { m.name = "b"; }) },
        { "damaged text", whisper().text("general.name", "a\xff"), with([](auto& m) { m.name = "a\uFFFD"; }) },
        { "other entries are skipped",
            GgufFile()
                .texts("tokenizer.tokens", std::vector<std::string>(5000, std::string(100, 'x')))
                .entry("scores", 9, u32(6) + u64(30'000) + std::string(120'000, '\0'))
                .entry("epsilon", 12, u64(0))
                .text("general.architecture", "whisper"),
            known },
    };
    TemporaryFolder const folder;
    for (auto const& c : cases) {
        c.file.write(folder / "a.gguf");
        auto const metadata = read_gguf_metadata(folder / "a.gguf");
        ASSERT_TRUE(metadata) << c.name;
        EXPECT_EQ(*metadata, c.expected) << c.name;
        EXPECT_EQ(read_gguf_metadata(folder / "a.gguf", GgufWanted::SpeechModel).has_value(),
            !c.expected.unknown_architecture)
            << c.name;
    }
}

TEST(Gguf, RefusesWhatIsDamagedOrLies)
{
    auto const whole = whisper().text("general.name", "a").content();
    std::pair<char const*, std::string> const cases[] = {
        { "empty", "" },
        { "something else", "RIFF" + whole.substr(4) },
        { "version 1", GgufFile(1).content() },
        { "version 4", GgufFile(4).content() },
        { "cut off", whole.substr(0, whole.size() - 1) },
        { "fewer entries than claimed", whisper().claim(2).content() },
        { "too many entries", GgufFile().claim(1'000'001).content() },
        { "text longer than the file", whisper().entry("x", 8, u64(1000)).content() },
        { "text longer than any file", whisper().entry("x", 8, u64(~0ull)).content() },
        { "list longer than any file", whisper().entry("x", 9, u32(10) + u64(1ull << 61)).content() },
        { "unknown type", whisper().entry("x", 13, "").content() },
        { "list of lists", whisper().entry("x", 9, u32(9) + u64(0)).content() },
        { "languages as a list of lists", whisper().entry("general.languages", 9, u32(9) + u64(0)).content() },
        { "too many languages", whisper().texts("general.languages", std::vector<std::string>(4097)).content() },
        { "head longer than 16 MiB", whisper().text("x", std::string(16 << 20, 'x')).content() },
    };
    TemporaryFolder const folder;
    EXPECT_FALSE(read_gguf_metadata(folder / "none"));
    EXPECT_FALSE(read_gguf_metadata(folder.path()));
    for (auto const& [name, content] : cases) {
        std::ofstream(folder / "a.gguf", std::ios::binary) << content;
        EXPECT_FALSE(read_gguf_metadata(folder / "a.gguf")) << name;
    }
}
