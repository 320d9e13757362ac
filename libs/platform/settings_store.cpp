#include "libs/platform/settings_store.h"

#include "libs/base/log.h"
#include "libs/base/record.h"

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto log_target = "tarvo_app_lib::settings";
    constexpr auto write_delay = 100ms;
}

SettingsStore::SettingsStore(std::unique_ptr<StoreFile> file, Access access)
    : m_file(std::move(file))
    , m_access(access)
{
}

Result<std::shared_ptr<SettingsStore>> SettingsStore::open(std::unique_ptr<StoreFile> file, Access access)
{
    auto text = file->read();
    if (!text && text.error().kind != Error::Kind::NotFound)
        return std::unexpected(text.error());
    std::shared_ptr<SettingsStore> store { new SettingsStore(std::move(file), access) };
    if (!text)
        return store;
    if (auto values = parse_json<Json>(*text); values && values->object()) {
        values->sort_keys();
        store->m_values = std::move(*values);
    } else {
        log_warn(log_target, "The settings file is damaged ({}); keeping a copy and starting anew",
            values ? "not an object" : values.error().log_message);
        store->m_saved_first.push_back({ "damaged", *text });
    }
    store->m_known_text = std::move(*text);
    return store;
}

SettingsStore::~SettingsStore()
{
    m_writer = {};
    flush();
}

std::optional<Json> SettingsStore::get(std::string_view key) const
{
    std::lock_guard const lock { m_mutex };
    auto const* value = m_values.find(key);
    return value ? std::optional { *value } : std::nullopt;
}

void SettingsStore::set(std::string_view key, Json value)
{
    std::unique_lock lock { m_mutex };
    if (auto const* old = m_values.find(key); old && *old == value)
        return;
    m_values.set(key, std::move(value));
    m_is_written = false;
    m_write_at = Clock::in(write_delay);
    if (!m_writer.joinable()) {
        auto writer = start_thread("settings-store", [this](std::stop_token stop) { write_when_quiet(stop); });
        if (!writer) {
            lock.unlock();
            return flush();
        }
        m_writer = std::move(*writer);
    }
    m_changed.notify_all();
}

void SettingsStore::save_beside_first(std::string label, std::string text)
{
    std::lock_guard const lock { m_mutex };
    m_saved_first.push_back({ std::move(label), std::move(text) });
}

void SettingsStore::write_when_quiet(std::stop_token const& stop)
{
    std::unique_lock lock { m_mutex };
    while (m_changed.wait(lock, stop, [&] { return m_write_at.has_value(); })) {
        auto const deadline = *m_write_at;
        if (wait_until(m_changed, lock, deadline, stop, [&] { return m_write_at != deadline; }))
            continue; // A further change starts the wait anew.
        if (stop.stop_requested())
            return;
        lock.unlock();
        flush();
        lock.lock();
    }
}

void SettingsStore::flush()
{
    std::lock_guard const writing { m_writing };
    std::unique_lock lock { m_mutex };
    if (m_is_written)
        return;
    m_is_written = true;
    m_write_at.reset();
    auto saved_first = std::exchange(m_saved_first, {});
    auto text = pretty_json_text(m_values) + '\n';
    lock.unlock();

    auto const written = write(std::move(text), saved_first);
    auto failure = written ? std::nullopt : std::optional { written.error().full_text() };
    if (auto const before = std::exchange(m_failure, std::move(failure)); m_failure != before && m_on_outcome)
        m_on_outcome(m_failure);
    if (written)
        return;
    log_error(log_target, "Failed to write the settings, will try again: {}", written.error().full_text());
    lock.lock();
    m_is_written = false;
    m_saved_first.insert(m_saved_first.begin(), saved_first.begin(), saved_first.end());
}

Registration SettingsStore::on_outcome(OutcomeHandler handler)
{
    std::lock_guard const writing { m_writing };
    m_on_outcome = std::move(handler);
    return Registration { [this] {
        std::lock_guard const writing { m_writing };
        m_on_outcome = nullptr;
    } };
}

Result<> SettingsStore::write(std::string text, std::vector<Saving>& saved_first)
{
    auto const lock = m_file->lock();
    if (auto const present = m_file->read(); present && *present != m_known_text) {
        if (m_access == Access::Guest) {
            log_warn(log_target, "Another process has changed the settings file: this one's changes are not stored");
            return {};
        }
        log_warn(log_target, "Another process has changed the settings file: its changes are replaced");
    }
    while (!saved_first.empty()) {
        if (auto saved = m_file->save_beside(saved_first.front().label, saved_first.front().text); !saved)
            return saved;
        saved_first.erase(saved_first.begin());
    }
    auto replaced = m_file->replace(text);
    if (replaced)
        m_known_text = std::move(text);
    return replaced;
}

}
