#include "libs/base/file.h"
#include "libs/base/tests/temporary_folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace sorvek {
namespace {
    TEST(File, OfTheUsersChoiceStaysWhatItWas)
    {
        TemporaryFolder const folder;
        auto const before = umask(027);
        write_file(folder / "private", "old", 0600).value();
        create_symlink("private", folder / "link");
        create_symlink("target", folder / "link to nothing");
        struct Case {
            char const* name;
            char const* written;
            mode_t mode;
        };
        for (auto const& c : std::initializer_list<Case> { { "new", "new", 0640 }, { "private", "private", 0600 },
                 { "link", "private", 0600 }, { "link to nothing", "target", 0640 } }) {
            EXPECT_TRUE(write_chosen_file(folder / c.name, c.name)) << c.name;
            EXPECT_EQ(read_file(folder / c.written), c.name);
            struct stat status { };
            stat((folder / c.written).c_str(), &status);
            EXPECT_EQ(status.st_mode & 0777, c.mode) << c.name;
        }
        EXPECT_TRUE(is_symlink(folder / "link"));
        umask(before);

        ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
        FileDescriptor const reader { open((folder / "pipe").c_str(), O_RDONLY | O_NONBLOCK) };
        EXPECT_TRUE(write_chosen_file(folder / "pipe", "text"));
        char text[8] {};
        EXPECT_EQ(read(reader.get(), text, sizeof text), 4);
        EXPECT_FALSE(write_chosen_file(folder / "no folder/file", ""));
    }

    TEST(File, AFolderThatCantBeMadeNamesTheOneInTheWay)
    {
        TemporaryFolder const folder;
        write_file(folder / "file", "", 0600).value();
        auto const made = make_private_folder(folder / "file/data/logs");
        ASSERT_FALSE(made);
        EXPECT_EQ(made.error().message, "making " + (folder / "file/data").string() + ": Not a directory");
    }
}
}
