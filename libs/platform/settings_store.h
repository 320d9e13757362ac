#pragma once
#include "libs/base/clock.h"
#include "libs/base/json.h"
#include "libs/base/registration.h"
#include "libs/base/thread.h"

#include <condition_variable>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// The file behind a settings store. One thread at a time.
class StoreFile {
public:
    virtual ~StoreFile() = default;
    // Keeps other processes from writing while the result lives.
    virtual Registration lock() = 0;
    // Fails with NotFound at a first start.
    virtual Result<std::string> read() = 0;
    // As one step: a crash or a full disk leaves the old text.
    virtual Result<> replace(std::string_view text) = 0;
    // Saves a text in a new file: this one's name with ".LABEL-DATE" behind it.
    virtual Result<> save_beside(std::string_view label, std::string_view text) = 0;
};
std::unique_ptr<StoreFile> open_store_file(std::filesystem::path);

// Values that outlive the program, one for each key: kept in memory, and in one JSON file that follows 100 ms after the
// last change.
//
//     auto const store = SettingsStore::open(open_store_file(folder / "settings_store.json"));
//     (*store)->set("settings", value);
//
// Any thread may call any member; only flush() waits for the disk. A write that fails is logged, and tried again with
// the next change and at the end.
class SettingsStore {
public:
    enum class Access {
        Owner, // No other process should change the file.
        Guest, // The owner may: if the file has changed since this process last saw it, it is left alone.
    };

    // A missing file is an empty store, and so is one that holds no JSON object: its text is saved beside it before it
    // is replaced. A file that can't be read is an error.
    static Result<std::shared_ptr<SettingsStore>> open(std::unique_ptr<StoreFile>, Access = Access::Owner);
    ~SettingsStore(); // flushes

    // Keys are sorted at every level, and of repeated ones the last is kept.
    std::optional<Json> get(std::string_view key) const;
    Access access() const { return m_access; }
    void set(std::string_view key, Json value);
    // Saves a text beside the file before the next write, which fails if this does: what the write would lose stays.
    void save_beside_first(std::string label, std::string text);
    // Writes what waits to be written.
    void flush();

    // Empty once a write succeeds, else why it failed.
    using OutcomeHandler = std::move_only_function<void(std::optional<std::string> const& failure)>;
    // Hears each outcome of a write that differs from the one before, from whichever thread writes. One handler at a
    // time; it must not call the store. Must not outlive the store.
    Registration on_outcome(OutcomeHandler);

private:
    struct Saving {
        std::string label;
        std::string text;
    };

    SettingsStore(std::unique_ptr<StoreFile>, Access);
    void write_when_quiet(std::stop_token const&);
    Result<> write(std::string text, std::vector<Saving>& saved_first);

    std::mutex m_writing; // Guards the next four. Locked before m_mutex.
    std::unique_ptr<StoreFile> m_file;
    std::string m_known_text; // what this process last read or wrote
    OutcomeHandler m_on_outcome;
    std::optional<std::string> m_failure; // of the last write
    Access const m_access;

    mutable std::mutex m_mutex; // Guards the rest.
    std::condition_variable_any m_changed;
    Json m_values = Json::Object {};
    std::vector<Saving> m_saved_first;
    bool m_is_written = true;
    std::optional<Clock::time_point> m_write_at; // Empty after a failure.
    Thread m_writer;                             // Runs from the first change on.
};

}
