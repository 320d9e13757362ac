#include "libs/base/record.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace sorvek;
using namespace std::chrono_literals;

namespace {

void wait_for(FakeDisk& disk, auto done)
{
    auto const deadline = Clock::in(10s);
    for (;;) {
        {
            std::lock_guard const lock { disk.mutex };
            if (done() || Clock::now() > deadline)
                return;
        }
        std::this_thread::sleep_for(1ms);
    }
}

}

TEST(SettingsStore, WritesByItselfWhenABurstIsOver)
{
    auto const disk = std::make_shared<FakeDisk>();
    auto const store = fake_settings_store(disk);
    for (int i = 0; i <= 100; ++i)
        store->set("a", i);
    EXPECT_EQ(store->get("a"), Json(100));
    wait_for(*disk, [&] { return disk->text == "{\n  \"a\": 100\n}\n"; });
    auto const writes = disk->writes;
    EXPECT_GT(writes, 0);
    EXPECT_LT(writes, 10); // One, unless the machine is too busy to run the loop in time.

    store->set("a", 100); // no change
    store->flush();
    EXPECT_EQ(disk->writes, writes);
}

TEST(SettingsStore, TriesAgainAfterAFailedWrite)
{
    auto const disk = std::make_shared<FakeDisk>();
    disk->text = "not JSON";
    std::vector<std::string> outcomes;
    {
        auto const store = fake_settings_store(disk);
        auto const listening
            = store->on_outcome([&](auto const& failure) { outcomes.push_back(failure.value_or("written")); });
        disk->is_full = true;
        store->set("a", 1);
        store->flush();
        store->flush();
        EXPECT_EQ(disk->text, "not JSON");
        disk->is_full = false;
        store->flush();
        store->set("a", 2);
        store->flush();
        disk->is_full = true;
        store->set("a", 1);
        store->flush();
        disk->is_full = false;
        // What is damaged is saved before it is replaced; the end is the last try.
    }
    EXPECT_EQ(outcomes, (std::vector<std::string> { "disk full", "written", "disk full" }));
    EXPECT_EQ(disk->text, "{\n  \"a\": 1\n}\n");
    ASSERT_EQ(disk->saved.size(), 1U);
    EXPECT_EQ(disk->saved[0].first, "damaged");
    EXPECT_EQ(disk->saved[0].second, "not JSON");
}

TEST(SettingsStore, LeavesAFileAloneThatItsOwnerChanged)
{
    auto const disk = std::make_shared<FakeDisk>();
    auto const owner = fake_settings_store(disk);
    auto const guest = fake_settings_store(disk, SettingsStore::Access::Guest);
    guest->set("a", 1);
    guest->flush();
    EXPECT_EQ(disk->writes, 1); // Nobody else wrote.
    owner->set("a", 2);
    owner->flush();
    guest->set("a", 3);
    guest->flush();
    EXPECT_EQ(disk->text, "{\n  \"a\": 2\n}\n");
}

TEST(SettingsStore, RefusesAFileThatItCannotRead)
{
    auto const disk = std::make_shared<FakeDisk>();
    disk->is_unreadable = true;
    EXPECT_FALSE(SettingsStore::open(std::make_unique<FakeStoreFile>(disk)));
}

TEST(StoreFile, KeepsTheOldTextUntilTheNewOneIsWhole)
{
    FakeUserFolders const user;
    auto const path = user.path() / "new" / "folder" / "store.json";
    auto const link = user.path() / "link.json";
    std::filesystem::create_symlink("new/folder/store.json", link);
    auto const file = open_store_file(link);
    EXPECT_EQ(file->read().error().kind, Error::Kind::NotFound);
    {
        auto const lock = file->lock();
        EXPECT_TRUE(file->replace("1"));
        EXPECT_TRUE(file->save_beside("old", "a"));
        EXPECT_TRUE(file->save_beside("old", "b")); // In the same second: neither is lost.
    }
    std::filesystem::create_directory(path.string() + ".new");
    EXPECT_FALSE(file->replace("2"));
    EXPECT_EQ(file->read(), "1");
    EXPECT_TRUE(is_symlink(link));

    std::vector<std::string> saved;
    for (auto const& entry : std::filesystem::directory_iterator(path.parent_path())) {
        if (entry.is_directory())
            continue;
        struct stat status { };
        ASSERT_EQ(stat(entry.path().c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0600U) << entry.path();
        saved.push_back(read_file(entry.path()).value());
    }
    std::ranges::sort(saved);
    EXPECT_EQ(saved, (std::vector<std::string> { "1", "a", "b" }));
}
