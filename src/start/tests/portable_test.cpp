#include "src/start/portable.h"

#include "libs/base/file.h"
#include "libs/base/tests/temporary_folder.h"

#include <cstdlib>

#include <gmock/gmock.h>

namespace sorvek {

namespace {
    constexpr auto magic = "Tarvo Portable Mode";
    constexpr auto upgrading = "[portable] upgrading legacy empty marker to magic string\n";
}

TEST(Portable, Detection)
{
    struct Case {
        char const* name;
        std::optional<std::string> marker;
        bool has_data;
        bool portable;
        std::optional<std::string> marker_after;
    };
    Case const cases[] = {
        { "nothing", {}, false, false, {} },
        { "only the folder", {}, true, false, {} },
        { "marker with more", "  Tarvo Portable Mode 2\n", false, true, "  Tarvo Portable Mode 2\n" },
        { "old marker", "", true, true, magic },
        { "old marker alone", "", false, false, "" },
        { "other letters", "tarvo portable mode", true, true, magic },
        { "byte-order mark", "\xEF\xBB\xBFTarvo Portable Mode", false, false, "\xEF\xBB\xBFTarvo Portable Mode" },
        { "not UTF-8", "Tarvo Portable Mode\xff", true, true, magic },
    };
    for (auto const& c : cases) {
        TemporaryFolder const temporary;
        auto const folder = temporary / "program";
        create_directories(c.has_data ? folder / "Data" : folder);
        if (c.marker)
            write_file(folder / "portable", *c.marker).value();
        setenv("HF_HOME", "/before", 1);

        testing::internal::CaptureStderr();
        auto const found = detect_portable_mode(folder);
        auto const said = testing::internal::GetCapturedStderr();

        auto const data = (folder / "Data").string();
        EXPECT_EQ(found, c.portable ? std::optional { folder / "Data" } : std::nullopt) << c.name;
        EXPECT_EQ(exists(folder / "Data"), c.has_data || c.portable) << c.name;
        EXPECT_EQ(getenv("HF_HOME"), c.portable ? data + "/huggingface" : "/before") << c.name;
        EXPECT_EQ(said,
            (c.portable && c.marker != c.marker_after ? upgrading : "")
                + (c.portable
                        ? "[portable] data dir: " + data + "\n[portable] Hugging Face home: " + data + "/huggingface\n"
                        : std::string {}))
            << c.name;
        auto const after = read_file(folder / "portable");
        EXPECT_EQ(after ? std::optional { *after } : std::nullopt, c.marker_after) << c.name;
    }
}

TEST(Portable, FolderInPlaceOfTheMarker)
{
    TemporaryFolder const folder;
    create_directories(folder / "portable");
    create_directories(folder / "Data");
    EXPECT_EQ(detect_portable_mode(folder.path()), folder / "Data");
}

}
