#include "src/settings/settings.h"

#include "libs/base/speech.h"
#include "libs/platform/folders.h"
#include "libs/platform/key_protection.h"
#include "libs/platform/settings_store.h"
#include "libs/shell/shell.h"
#include "libs/shell/start_failure.h"
#include "src/languages/system_languages.h"
#include "src/settings/limits.h"
#include "src/settings/repair.h"
#include "src/settings/setting_events.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <stdexcept>
#include <thread>

namespace sorvek {

namespace {

    constexpr auto log_target = "tarvo_app_lib::settings";
    constexpr auto store_key = "settings";
    constexpr auto api_keys_member = "post_process_api_keys";

    // The settings in force, one for each shell.
    struct Settings {
        std::mutex mutex;                             // Held from reading to storing.
        std::atomic<std::thread::id> changing_thread; // the one inside update_settings
        std::shared_ptr<SettingsStore> store;
        Registration telling_outcomes;
        std::shared_ptr<AppSettings const> current; // Empty before the first load. Never changed, only replaced.
    };

    std::shared_ptr<SettingsStore> settings_store(Shell& shell, SettingsStore::Access access)
    {
        if (auto store = shell.find<SettingsStore>())
            return store;
        auto const folder = data_folder();
        auto store = folder ? SettingsStore::open(open_store_file(*folder / "settings_store.json"), access)
                            : std::unexpected(folder.error());
        if (!store) {
            // Starting with defaults would replace what can't be read now, and may be read tomorrow.
            fail_start(shell, fmt::format("Failed to initialize store: {}", store.error().full_text()));
        }
        shell.manage(*store);
        return shell.find<SettingsStore>(); // Another thread may have been first.
    }

    // Locks the settings of a shell. Throws when the calling thread has them locked already.
    std::pair<std::shared_ptr<Settings>, std::unique_lock<std::mutex>> lock_settings(Shell& shell)
    {
        auto settings = shell.find<Settings>();
        if (!settings) {
            shell.manage(std::make_shared<Settings>());
            settings = shell.find<Settings>();
        }
        if (settings->changing_thread == std::this_thread::get_id())
            throw std::logic_error("A change of the settings must neither load nor update them");
        std::unique_lock lock { settings->mutex };
        return { std::move(settings), std::move(lock) };
    }

    void protect_texts(Json& value)
    {
        if (auto const* text = value.text())
            value = ApiKey::from_stored(*text).to_stored();
        if (auto* items = value.array())
            std::ranges::for_each(*items, protect_texts);
        if (auto* members = value.object())
            for (auto& member : *members)
                protect_texts(member.value);
    }

    // What a repair is about to drop, as a file that can be put back in place. No key in it is readable.
    std::string text_before_repair(Json stored)
    {
        if (!stored.object())
            protect_texts(stored); // Who knows what is in there.
        else if (auto* keys = stored.find(api_keys_member))
            protect_texts(*keys);
        return pretty_json_text(Json { Json::Object { { store_key, std::move(stored) } } }) + '\n';
    }

    bool repair(AppSettings& settings, Json const& stored)
    {
        auto changed = apply_settings_migrations(settings, stored, system_languages().languages);
        changed |= add_missing_bindings(settings);
        changed |= ensure_post_process_defaults(settings);
        return changed;
    }

    AppSettings read_settings(SettingsStore& store)
    {
        auto const stored = store.get(store_key);
        if (!stored) {
            auto settings = get_default_settings();
            // They follow this process's language, and a run from a script or over ssh may have another than the user.
            if (store.access() == SettingsStore::Access::Owner)
                store.set(store_key, settings.to_json_value());
            return settings;
        }
        AppSettings settings;
        auto read = read_json<AppSettings>(*stored);
        if (read) {
            settings = std::move(*read);
        } else {
            log_warn(
                log_target, "Failed to parse stored settings ({}); salvaging valid fields", read.error().log_message);
            store.save_beside_first("before-repair", text_before_repair(*stored));
            if (!stored->object())
                log_warn(log_target, "Stored settings are not a JSON object; falling back to defaults");
            settings = stored->object() ? salvage_settings(*stored) : get_default_settings();
        }
        if (repair(settings, *stored) || !read)
            store.set(store_key, settings.to_json_value());
        for (auto const& [provider, key] : settings.post_process_api_keys)
            if (!key.is_readable())
                log_warn(log_target, "The API key of provider '{}' comes from another user or machine: enter it again",
                    provider);
        return settings;
    }

    AppSettings const& current_settings(Shell& shell, Settings& settings)
    {
        if (!settings.current) {
            settings.store = settings_store(shell, SettingsStore::Access::Owner);
            settings.telling_outcomes = settings.store->on_outcome([&shell](auto const& failure) {
                // The change holds all the same until the program ends, so its command has succeeded.
                shell.emit(settings_write_outcome, failure);
            });
            settings.current = std::make_shared<AppSettings const>(read_settings(*settings.store));
        }
        return *settings.current;
    }

}

AppSettings load_settings(Shell& shell)
{
    auto [settings, lock] = lock_settings(shell);
    current_settings(shell, *settings);
    auto const current = settings->current;
    lock.unlock();
    return *current;
}

AppSettings update_settings(Shell& shell, std::move_only_function<void(AppSettings&)> change)
{
    auto const [settings, lock] = lock_settings(shell);
    auto changed = current_settings(shell, *settings);
    {
        settings->changing_thread = std::this_thread::get_id();
        Registration const done { [&] { settings->changing_thread = std::thread::id {}; } };
        change(changed);
    }
    if (changed == *settings->current)
        return changed;
    auto stored = changed.to_json_value();
    if (repair(changed, stored)) // A change can leave what no load may return, such as no spoken language.
        stored = changed.to_json_value();
    settings->store->set(store_key, std::move(stored));
    settings->current = std::make_shared<AppSettings const>(changed);
    return changed;
}

void share_settings_file(Shell& shell) { settings_store(shell, SettingsStore::Access::Guest); }

std::size_t AppSettings::language_detection_window_samples() const
{
    return std::size_t { speech_rate } * allowed_language_detection_window(language_detection_window_secs);
}

Json AppSettings::to_json_value() const { return stored_json(*this); }

std::string const& ApiKey::text() const
{
    static std::string const none;
    return m_is_readable ? m_text : none;
}

void ApiKey::enter(std::string text)
{
    if (m_is_readable || !text.empty())
        *this = ApiKey { std::move(text) };
}

ApiKey ApiKey::from_stored(std::string const& stored)
{
    if (!is_protected(stored))
        return ApiKey { stored };
    if (auto text = unprotect(stored))
        return ApiKey { std::move(*text) };
    ApiKey key { stored };
    key.m_is_readable = false;
    return key;
}

std::string ApiKey::to_stored() const
{
    if (m_text.empty() || !m_is_readable)
        return m_text;
    auto stored = protect(m_text);
    if (stored)
        return std::move(*stored);
    log_error(log_target, "Failed to protect an API key, so it is not stored: {}", stored.error().full_text());
    return {};
}

}
