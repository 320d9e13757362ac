#include "src/settings/repair.h"

#include "src/catalog/catalog.h"

#include <algorithm>

namespace sorvek {

namespace {

    constexpr auto log_target = "tarvo_app_lib::settings";

    // What the user has most likely been dictating in, for those who come from before the question was asked.
    std::vector<std::string> guess_spoken_languages(
        AppSettings const& settings, bool writes_chinese, std::span<std::string const> system_languages)
    {
        std::vector<std::string> candidates;
        if (settings.selected_language != "auto")
            candidates.push_back(settings.selected_language);
        if (writes_chinese && !chinese_script_for_locale(settings.selected_language))
            candidates.push_back("zh");
        candidates.push_back(settings.app_language);
        candidates.insert(candidates.end(), system_languages.begin(), system_languages.end());

        std::vector<std::string> languages;
        for (auto const& candidate : candidates) {
            if (languages.size() == 3)
                break;
            auto code = normalize_language_code(candidate);
            if (is_catalog_language(code) && std::ranges::find(languages, code) == languages.end())
                languages.push_back(std::move(code));
        }
        if (std::ranges::find(languages, "en") == languages.end())
            languages.push_back("en");
        return languages;
    }

    // "traditional" didn't say whose forms.
    ChineseScript guess_traditional_script(AppSettings const& settings, std::span<std::string const> system_languages)
    {
        using enum ChineseScript;
        if (std::ranges::find(settings.spoken_languages, "yue") != settings.spoken_languages.end())
            return TraditionalHk;
        for (auto const& language : system_languages)
            if (auto const script = chinese_script_for_locale(language);
                script == TraditionalTw || script == TraditionalHk)
                return *script;
        return TraditionalTw;
    }

}

bool apply_settings_migrations(AppSettings& settings, Json const& stored, std::span<std::string const> system_languages)
{
    auto const is_absent = [&](std::string_view key) { return !stored.find(key); };
    auto const is_text = [&](std::string_view key, std::string_view text) {
        auto const* found = stored[key].text();
        return found && *found == text;
    };
    bool changed = false;

    if (is_absent("onboarding_completed")) {
        settings.onboarding_completed = !settings.selected_model.empty();
        changed = true;
    }
    if (is_absent("whats_new_last_seen_version")) {
        settings.whats_new_last_seen_version.clear();
        changed = true;
    }
    if (auto const push_to_talk = stored["push_to_talk"].boolean(); push_to_talk && is_absent("shortcut_activation")) {
        settings.shortcut_activation = *push_to_talk ? ShortcutActivation::PushToTalk : ShortcutActivation::Toggle;
        changed = true;
    }
    if (settings.onboarding_completed && settings.spoken_languages.empty()) {
        auto const writes_chinese = stored["chinese_script"].text() && !is_text("chinese_script", "as_transcribed");
        settings.spoken_languages = guess_spoken_languages(settings, writes_chinese, system_languages);
        changed = true;
    }

    if (is_absent("chinese_script")) {
        settings.chinese_script = ChineseScript::AsTranscribed;
        if (settings.selected_language == "zh-Hans")
            settings.chinese_script = ChineseScript::Simplified;
        if (settings.selected_language == "zh-Hant")
            settings.chinese_script = ChineseScript::TraditionalTw;
        if (settings.chinese_script != ChineseScript::AsTranscribed)
            settings.selected_language = "zh";
        changed = true;
    } else if (is_text("chinese_script", "traditional")) {
        settings.chinese_script = guess_traditional_script(settings, system_languages);
        changed = true;
    }

    if (auto const version = stored["settings_schema_version"].unsigned_integer().value_or(0); version < 3) {
        // Up to version 1 the device was a position among the devices, which may mean another one by now.
        if (version == 0 && stored["transcribe_gpu_device"].unsigned_integer().value_or(0) > 0)
            settings.transcribe_accelerator = TranscribeAcceleratorSetting::Auto;
        if (version < 2)
            settings.transcribe_gpu_device.reset();
        settings.settings_schema_version = 3;
        changed = true;
    }
    if (settings.transcribe_accelerator == TranscribeAcceleratorSetting::Gpu && !settings.transcribe_gpu_device) {
        settings.transcribe_accelerator = TranscribeAcceleratorSetting::Auto;
        changed = true;
    }
    if (is_absent("overlay_style")) {
        settings.overlay_style = is_text("overlay_position", "none") ? OverlayStyle::None : OverlayStyle::Live;
        changed = true;
    }
    return changed;
}

bool add_missing_bindings(AppSettings& settings)
{
    bool changed = false;
    for (auto& [id, binding] : get_default_settings().bindings) {
        if (!settings.bindings.try_emplace(id, binding).second)
            continue;
        log_debug(log_target, "Adding missing binding: {}", id);
        changed = true;
    }
    return changed;
}

bool ensure_post_process_defaults(AppSettings& settings)
{
    bool changed = false;
    for (auto const& built_in : default_post_process_providers()) {
        auto const& id = built_in.id;
        auto const correct = [&](char const* name, auto& value, auto const& right) {
            if (value == right)
                return;
            log_debug(
                log_target, "Updating {} for provider '{}' from {} to {}", name, id, log_text(value), log_text(right));
            value = right;
            changed = true;
        };
        auto const provider = std::ranges::find(settings.post_process_providers, id, &PostProcessProvider::id);
        if (provider == settings.post_process_providers.end()) {
            settings.post_process_providers.push_back(built_in);
            changed = true;
        } else {
            correct("supports_structured_output", provider->supports_structured_output,
                built_in.supports_structured_output);
            if (id != "custom") // The user chooses its format.
                correct("api_format", provider->api_format, built_in.api_format);
        }
        changed |= settings.post_process_api_keys.try_emplace(id).second;
        changed |= settings.post_process_models.try_emplace(id).second;
    }
    return changed;
}

AppSettings salvage_settings(Json const& stored)
{
    auto const defaults = get_default_settings();
    auto merged = defaults.to_json_value();
    for (auto const& [key, value] : *stored.object()) {
        auto* const member = merged.find(key);
        if (!member) // Settings have no such member.
            continue;
        auto const kept = std::exchange(*member, value);
        if (read_json<AppSettings>(merged))
            continue;
        log_warn(log_target, "Dropping invalid settings field '{}', keeping its default", key);
        *member = kept;
    }
    auto settings = read_json<AppSettings>(merged);
    if (settings)
        return std::move(*settings);
    log_warn(log_target, "Failed to reassemble salvaged settings ({}); falling back to defaults",
        settings.error().log_message);
    return defaults;
}

}
