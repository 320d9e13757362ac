#include "src/reader/voices.h"

#include "libs/platform/fake/hub.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/platform/sha256.h"

#include <gmock/gmock.h>

using namespace sorvek;
using testing::HasSubstr;

namespace {

TEST(Voices, ArriveWholeOrNotAtAll)
{
    struct Case {
        std::vector<std::string> faults;
        char const* message; // Empty: none.
        bool second_is_there;
    };
    Case const cases[] = {
        { {}, "", true }, { { "ok", "status:404" }, "404", false },
        { { "ok", "length:3" }, "b/second.json is larger than expected", false },
        { { "ok", "html" }, "b/second.json", false }, { { "ok", "break:2" }, "", false }, // The library's own words.
    };
    TemporaryFolder const served;
    std::filesystem::create_directory(served / "b");
    write_file(served / "FIRST", "one").value();
    write_file(served / "b/second.json", "second").value();
    auto const digest = [](std::string_view text) {
        Sha256 sha;
        sha.add(text);
        return sha.hex();
    };
    VoiceFile const files[] = { { "FIRST", 3, digest("one") }, { "b/second.json", 6, digest("second") } };

    for (auto const& c : cases) {
        FakeHub const hub { served.path(), c.faults };
        TemporaryFolder const folder;
        std::uint64_t last = 0;
        auto const fetched = fetch_voices(
            folder.path(), files, hub.downloads + "/", [&](std::uint64_t received) { last = received; }, {});
        EXPECT_EQ(fetched.has_value(), c.second_is_there) << c.message;
        EXPECT_THAT(fetched ? "" : fetched.error().full_text(), HasSubstr(c.message));
        EXPECT_EQ(std::filesystem::exists(folder / "b/second.json"), c.second_is_there) << c.message;
        EXPECT_FALSE(std::filesystem::exists(folder / "b/second.part")) << c.message;
        EXPECT_EQ(last, fetched ? 9U : last);

        // What is there isn't fetched again, and the rest arrives.
        EXPECT_EQ(read_file(folder / "FIRST"), "one");
        FakeHub const second_try { served.path(), { "ok", "status:500" } };
        EXPECT_TRUE(fetch_voices(folder.path(), files, second_try.downloads + "/", [](auto) {}, {})) << c.message;
    }

    VoiceFile const other[] = { { "FIRST", 3, digest("two") } };
    TemporaryFolder const folder;
    FakeHub const hub { served.path() };
    auto const fetched = fetch_voices(folder.path(), other, hub.downloads + "/", [](auto) {}, {});
    ASSERT_FALSE(fetched);
    EXPECT_EQ(fetched.error().message, "FIRST arrived damaged");
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(Voices, GoWhenTheUserDeletesThem)
{
    FakeUserFolders const user;
    Shell shell;
    std::vector<std::string> told;
    auto const listening = shell.listen("voice-download-status", [&](auto& json) { told.push_back(json); });
    create_directories(*voice_folder() / "onnx");
    write_file(*voice_folder() / "onnx/tts.json", "{}").value();
    shell.run([&] {
        EXPECT_TRUE(delete_voices(shell));
        shell.post_to_main([&] { shell.request_exit(0); });
    });
    EXPECT_FALSE(exists(*voice_folder()));
    EXPECT_THAT(told, testing::ElementsAre(HasSubstr(R"("installed":false)")));
}

}
