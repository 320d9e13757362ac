#pragma once
#include "libs/platform/settings_store.h"

namespace sorvek {

// Settings for tests, which never reach a real disk:
//
//     shell.manage(fake_settings_store());
//
// A test that looks at the file, fills it or lets it fail keeps the disk:
//
//     auto const disk = std::make_shared<FakeDisk>();
//     disk->text = R"({"settings":{}})";
//     shell.manage(fake_settings_store(disk));
struct FakeDisk {
    std::mutex mutex;                                       // for tests that look while the store writes
    std::optional<std::string> text;                        // Empty: no such file.
    std::vector<std::pair<std::string, std::string>> saved; // label and text
    int writes = 0;
    bool is_full = false;
    bool is_unreadable = false;
};

class FakeStoreFile : public StoreFile {
public:
    explicit FakeStoreFile(std::shared_ptr<FakeDisk> disk)
        : m_disk(std::move(disk))
    {
    }

    Registration lock() override { return {}; }
    Result<std::string> read() override
    {
        std::lock_guard const lock { m_disk->mutex };
        if (m_disk->is_unreadable)
            return fail(Error::Kind::Unavailable, "permission denied");
        if (!m_disk->text)
            return fail(Error::Kind::NotFound, "no such file");
        return *m_disk->text;
    }
    Result<> replace(std::string_view text) override
    {
        std::lock_guard const lock { m_disk->mutex };
        if (m_disk->is_full)
            return fail(Error::Kind::Unavailable, "disk full");
        m_disk->text = text;
        ++m_disk->writes;
        return {};
    }
    Result<> save_beside(std::string_view label, std::string_view text) override
    {
        std::lock_guard const lock { m_disk->mutex };
        if (m_disk->is_full)
            return fail(Error::Kind::Unavailable, "disk full");
        m_disk->saved.emplace_back(label, text);
        return {};
    }

private:
    std::shared_ptr<FakeDisk> m_disk;
};

inline std::shared_ptr<SettingsStore> fake_settings_store(std::shared_ptr<FakeDisk> disk = std::make_shared<FakeDisk>(),
    SettingsStore::Access access = SettingsStore::Access::Owner)
{
    return SettingsStore::open(std::make_unique<FakeStoreFile>(std::move(disk)), access).value();
}

}
