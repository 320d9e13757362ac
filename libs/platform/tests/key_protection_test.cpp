#include "libs/platform/fake/user_folders.h"
#include "libs/platform/key_protection.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace sorvek;

TEST(KeyProtection, TurnsBackWhatThisUserProtected)
{
    FakeUserFolders const user;
    for (auto const& secret : std::vector<std::string> { "", "s", "sk-12", "sk-123", { "\0\xff", 2 }, "schlüssel" }) {
        auto const text = protect(secret);
        ASSERT_TRUE(text) << text.error().full_text();
        EXPECT_TRUE(is_protected(*text));
        EXPECT_EQ(unprotect(*text), secret);
        EXPECT_NE(protect(secret), text); // Equal keys don't show.
    }
    struct stat status { };
    ASSERT_EQ(stat((*config_folder() / "protection.key").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600U);
    EXPECT_EQ(status.st_size, 32);
}

TEST(KeyProtection, RefusesWhatItCannotTurnBack)
{
    std::string foreign;
    {
        FakeUserFolders const other_user;
        foreign = protect("secret").value();
    }
    FakeUserFolders const user;
    EXPECT_FALSE(unprotect(foreign));
    EXPECT_FALSE(std::filesystem::exists(*config_folder())); // Reading makes no key.

    auto changed = protect("secret").value();
    changed[20] = changed[20] == 'A' ? 'B' : 'A';
    auto const short_text = protect("").value().substr(0, 40);
    for (auto const& text : { foreign, changed, short_text, std::string("protected:v1:===="), std::string("secret") })
        EXPECT_FALSE(unprotect(text)) << text;
}

TEST(KeyProtection, FailsWithoutAPlaceForTheKey)
{
    FakeUserFolders const user;
    write_file(config_folder()->parent_path(), "a file in the folder's place").value();
    EXPECT_FALSE(protect("secret"));
}
