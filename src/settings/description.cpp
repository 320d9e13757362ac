#include "src/settings/setting_events.h"

#include "libs/base/text.h"

// How settings look in JSON, in the log and to the pages.
// The documentation goes into the pages' TypeScript types.
namespace sorvek {

namespace {

    // Pages may leave out any setting.
    template<auto member>
    constexpr auto setting(std::string_view key, std::string_view documentation = {}, Field::Flag flags = Field::None)
    {
        return field<member>(key, documentation, flags | Field::Omittable);
    }

    bool read_history_limit(ValueReader& reader, Json const& value, std::uint64_t& into)
    {
        return reader.read_unsigned(value, into, "usize");
    }

    bool read_gpu_device(ValueReader& reader, Json const& value, std::optional<std::string>& into)
    {
        // A position among the devices, as older versions stored it: it may mean another one by now.
        if (value.number())
            return true;
        if (!value.is_null() && !value.text())
            return reader.refuse(value, "transcribe GPU device must be a string, integer, or null");
        return reader.read(value, into);
    }

    bool read_log_level(ValueReader& reader, Json const& value, LogLevel& into)
    {
        if (auto const* name = value.text()) {
            auto const level = enum_value<LogLevel>(to_ascii_lower(*name));
            if (!level)
                return reader.unknown_name(value, *name, type_of<LogLevel>());
            into = *level;
            return true;
        }
        auto const number = value.unsigned_integer();
        if (!number)
            return reader.invalid_type(value, "a string or integer representing log level");
        if (*number < 1 || *number > 5)
            return reader.invalid_value(value, "1-5");
        // 1 is trace here, and error in the program.
        into = static_cast<LogLevel>(6 - *number);
        return true;
    }

}

template<>
Type const& type_of<ShortcutActivation>()
{
    static constexpr EnumName names[] = {
        { "toggle", ShortcutActivation::Toggle, "Press to start, press again to stop." },
        { "push_to_talk", ShortcutActivation::PushToTalk, "Hold to record, release to stop." },
        { "hold_or_toggle", ShortcutActivation::HoldOrToggle,
            "Hold to record and release to stop, or tap to keep recording until the\n"
            "next press. Which one it was is decided by how long the key was held\n"
            "(`hold_threshold_ms`)." },
    };
    static constexpr Type type = enumeration<ShortcutActivation>(
        "ShortcutActivation", "How the transcribe shortcut's key events drive a recording.", names);
    return type;
}

template<>
Type const& type_of<SoundTheme>()
{
    static constexpr EnumName names[] = {
        { "marimba", SoundTheme::Marimba },
        { "pop", SoundTheme::Pop },
        { "custom", SoundTheme::Custom },
    };
    static constexpr Type type = enumeration<SoundTheme>("SoundTheme", "", names);
    return type;
}

template<>
Type const& type_of<Theme>()
{
    static constexpr EnumName names[] = {
        { "system", Theme::System },
        { "light", Theme::Light },
        { "dark", Theme::Dark },
    };
    static constexpr Type type = enumeration<Theme>("Theme",
        "UI appearance mode. `System` follows the OS `prefers-color-scheme`; `Light`\n"
        "and `Dark` force one of the two palettes Tarvo already ships.",
        names);
    return type;
}

template<>
Type const& type_of<LogLevel>()
{
    static constexpr EnumName names[] = {
        { "trace", LogLevel::Trace },
        { "debug", LogLevel::Debug },
        { "info", LogLevel::Info },
        { "warn", LogLevel::Warn },
        { "error", LogLevel::Error },
    };
    static constexpr Type type = enumeration<LogLevel>("LogLevel", "", names).read_by<LogLevel, read_log_level>();
    return type;
}

template<>
Type const& type_of<OverlayPosition>()
{
    static constexpr EnumName names[] = {
        { "top", OverlayPosition::Top },
        { "bottom", OverlayPosition::Bottom },
        EnumName::alias("none", OverlayPosition::Bottom),
    };
    static constexpr Type type = enumeration<OverlayPosition>("OverlayPosition", "", names);
    return type;
}

template<>
Type const& type_of<OverlayStyle>()
{
    static constexpr EnumName names[] = {
        { "none", OverlayStyle::None },
        { "minimal", OverlayStyle::Minimal },
        { "live", OverlayStyle::Live },
    };
    static constexpr Type type = enumeration<OverlayStyle>("OverlayStyle",
        "Which recording overlay to display. `Minimal` and `Live` share one base\n"
        "(the pill); `Live` grows into the panel that shows live transcription text.\n"
        "`None` hides the overlay entirely. Decoupled from whether the model runs in\n"
        "streaming mode (that is driven purely by model capability).",
        names);
    return type;
}

template<>
Type const& type_of<ModelUnloadTimeout>()
{
    static constexpr EnumName names[] = {
        { "never", ModelUnloadTimeout::Never },
        { "immediately", ModelUnloadTimeout::Immediately },
        { "min2", ModelUnloadTimeout::Min2 },
        { "min5", ModelUnloadTimeout::Min5 },
        { "min10", ModelUnloadTimeout::Min10 },
        { "min15", ModelUnloadTimeout::Min15 },
        { "hour1", ModelUnloadTimeout::Hour1 },
        { "sec15", ModelUnloadTimeout::Sec15 },
    };
    static constexpr Type type = enumeration<ModelUnloadTimeout>("ModelUnloadTimeout", "", names);
    return type;
}

template<>
Type const& type_of<RecordingRetentionPeriod>()
{
    static constexpr EnumName names[] = {
        { "never", RecordingRetentionPeriod::Never },
        { "preserve_limit", RecordingRetentionPeriod::PreserveLimit },
        { "days3", RecordingRetentionPeriod::Days3 },
        { "weeks2", RecordingRetentionPeriod::Weeks2 },
        { "months3", RecordingRetentionPeriod::Months3 },
    };
    static constexpr Type type = enumeration<RecordingRetentionPeriod>("RecordingRetentionPeriod", "", names);
    return type;
}

template<>
Type const& type_of<PasteMethod>()
{
    static constexpr EnumName names[] = {
        { "ctrl_v", PasteMethod::CtrlV },
        { "direct", PasteMethod::Direct },
        { "none", PasteMethod::None },
        { "shift_insert", PasteMethod::ShiftInsert },
        { "ctrl_shift_v", PasteMethod::CtrlShiftV },
        { "external_script", PasteMethod::ExternalScript },
    };
    static constexpr Type type = enumeration<PasteMethod>("PasteMethod", "", names);
    return type;
}

template<>
Type const& type_of<ClipboardHandling>()
{
    static constexpr EnumName names[] = {
        { "dont_modify", ClipboardHandling::DontModify },
        { "copy_to_clipboard", ClipboardHandling::CopyToClipboard },
    };
    static constexpr Type type = enumeration<ClipboardHandling>("ClipboardHandling", "", names);
    return type;
}

template<>
Type const& type_of<AutoSubmitKey>()
{
    static constexpr EnumName names[] = {
        { "enter", AutoSubmitKey::Enter },
        { "ctrl_enter", AutoSubmitKey::CtrlEnter },
        { "cmd_enter", AutoSubmitKey::CmdEnter },
    };
    static constexpr Type type = enumeration<AutoSubmitKey>("AutoSubmitKey", "", names);
    return type;
}

template<>
Type const& type_of<KeyboardImplementation>()
{
    static constexpr EnumName names[] = {
        { "shell_global_shortcuts", KeyboardImplementation::ShellGlobalShortcuts },
        { "tarvo_keys", KeyboardImplementation::TarvoKeys },
        { "none", KeyboardImplementation::None,
            "No built-in global shortcuts; trigger Tarvo via CLI flags or signals\n"
            "(e.g. from a Wayland compositor keybinding)." },
    };
    static constexpr Type type = enumeration<KeyboardImplementation>("KeyboardImplementation", "", names);
    return type;
}

template<>
Type const& type_of<TypingTool>()
{
    static constexpr EnumName names[] = {
        { "auto", TypingTool::Auto },
        { "wtype", TypingTool::Wtype },
        { "kwtype", TypingTool::Kwtype },
        { "dotool", TypingTool::Dotool },
        { "ydotool", TypingTool::Ydotool },
        { "xdotool", TypingTool::Xdotool },
    };
    static constexpr Type type = enumeration<TypingTool>("TypingTool", "", names);
    return type;
}

template<>
Type const& type_of<ChineseScript>()
{
    static constexpr EnumName names[] = {
        { "as_transcribed", ChineseScript::AsTranscribed, "Keep whatever script the model produced." },
        { "simplified", ChineseScript::Simplified },
        EnumName::alias("traditional", ChineseScript::TraditionalTw),
        { "traditional_tw", ChineseScript::TraditionalTw,
            "Traditional, Taiwan forms. Also reads legacy `traditional` (migrated on load)." },
        { "traditional_hk", ChineseScript::TraditionalHk, "Traditional, in Hong Kong's standard forms." },
    };
    static constexpr Type type = enumeration<ChineseScript>("ChineseScript",
        "Script applied to Mandarin and Cantonese output. Traditional carries its region\n"
        "(Taiwan vs Hong Kong forms, e.g. 裡/裏) rather than guessing it.",
        names);
    return type;
}

template<>
Type const& type_of<TranscribeAcceleratorSetting>()
{
    static constexpr EnumName names[] = {
        { "auto", TranscribeAcceleratorSetting::Auto },
        { "cpu", TranscribeAcceleratorSetting::Cpu },
        { "gpu", TranscribeAcceleratorSetting::Gpu },
    };
    static constexpr Type type = enumeration<TranscribeAcceleratorSetting>("TranscribeAcceleratorSetting", "", names);
    return type;
}

template<>
Type const& type_of<VadBackend>()
{
    static constexpr EnumName names[] = {
        { "silero", VadBackend::Silero },
        { "earshot", VadBackend::EnergyDetector },
    };
    static constexpr Type type = enumeration<VadBackend>("VadBackend", "", names);
    return type;
}

template<>
Type const& type_of<LanguageDetectionMode>()
{
    static constexpr EnumName names[] = {
        { "when_needed", LanguageDetectionMode::WhenNeeded,
            "Only for models that can't detect the language themselves." },
        { "always", LanguageDetectionMode::Always,
            "For every model except streaming ones, restricted to the languages\n"
            "the person speaks." },
    };
    static constexpr Type type = enumeration<LanguageDetectionMode>(
        "LanguageDetectionMode", "When Tarvo's spoken-language detector picks the language for Auto.", names);
    return type;
}

template<>
Type const& type_of<PostProcessApiFormat>()
{
    static constexpr EnumName names[] = {
        { "openai", PostProcessApiFormat::OpenAi, "OpenAI-compatible Chat Completions (`/chat/completions`)",
            "OpenAi" },
        { "anthropic", PostProcessApiFormat::Anthropic, "Anthropic Messages (`/messages`)" },
    };
    static constexpr Type type = enumeration<PostProcessApiFormat>("PostProcessApiFormat",
        "Request format a post-processing endpoint speaks. Built-in providers have a\n"
        "fixed format; only the custom provider lets the user change it.",
        names);
    return type;
}

template<>
Type const& type_of<ShortcutBinding>()
{
    static constexpr Field fields[] = {
        field<&ShortcutBinding::id>("id", "", Field::Required),
        field<&ShortcutBinding::name>("name", "", Field::Required),
        field<&ShortcutBinding::description>("description", "", Field::Required),
        field<&ShortcutBinding::default_binding>("default_binding", "", Field::Required),
        field<&ShortcutBinding::current_binding>("current_binding", "", Field::Required),
    };
    static constexpr Type type = record<ShortcutBinding>("ShortcutBinding", "", fields);
    return type;
}

template<>
Type const& type_of<PostProcessProvider>()
{
    static constexpr Field fields[] = {
        field<&PostProcessProvider::id>("id", "", Field::Required),
        field<&PostProcessProvider::label>("label", "", Field::Required),
        field<&PostProcessProvider::base_url>("base_url", "", Field::Required),
        field<&PostProcessProvider::allow_base_url_edit>("allow_base_url_edit", "", Field::Omittable),
        field<&PostProcessProvider::models_endpoint>("models_endpoint", "", Field::Omittable),
        field<&PostProcessProvider::supports_structured_output>("supports_structured_output", "", Field::Omittable),
        field<&PostProcessProvider::api_format>("api_format", "", Field::Omittable),
    };
    static constexpr Type type = record<PostProcessProvider>("PostProcessProvider", "", fields);
    return type;
}

template<>
Type const& type_of<LLMPrompt>()
{
    static constexpr Field fields[] = {
        field<&LLMPrompt::id>("id", "", Field::Required),
        field<&LLMPrompt::name>("name", "", Field::Required),
        field<&LLMPrompt::prompt>("prompt", "", Field::Required | Field::Secret),
    };
    static constexpr Type type = record<LLMPrompt>("LLMPrompt", "", fields);
    return type;
}

template<>
Type const& type_of<ApiKey>()
{
    static constexpr Type type = text_type<ApiKey, ApiKey::from_stored,
        [](ApiKey const& key, bool stored) { return stored ? key.to_stored() : key.text(); }>();
    return type;
}

template<>
Type const& type_of<SecretMap>()
{
    static constexpr Type type = named_map<SecretMap>("SecretMap", "");
    return type;
}

template<>
Type const& type_of<AppSettings>()
{
    static constexpr Field fields[] = {
        setting<&AppSettings::settings_schema_version>("settings_schema_version",
            "Internal settings schema marker for one-time migrations. Fresh installs\n"
            "start at the current version; existing stores missing this key are\n"
            "treated as version 0 and migrated forward."),
        setting<&AppSettings::bindings>("bindings",
            "Defaults to empty on partial stores; the load path merges in the\n"
            "default bindings for any missing keys before the settings are used."),
        setting<&AppSettings::shortcut_activation>("shortcut_activation",
            "Replaces the older `push_to_talk` bool; stores missing this key are\n"
            "migrated from it in `apply_settings_migrations`."),
        setting<&AppSettings::hold_threshold_ms>("hold_threshold_ms",
            "Hold-or-toggle only: a press held at least this long is push-to-talk,\n"
            "anything shorter is a tap that locks recording on."),
        setting<&AppSettings::audio_feedback>("audio_feedback"),
        setting<&AppSettings::audio_feedback_volume>("audio_feedback_volume"),
        setting<&AppSettings::sound_theme>("sound_theme"),
        setting<&AppSettings::start_hidden>("start_hidden"),
        setting<&AppSettings::autostart_enabled>("autostart_enabled"),
        setting<&AppSettings::update_checks_enabled>("update_checks_enabled"),
        setting<&AppSettings::show_whats_new_on_update>("show_whats_new_on_update"),
        setting<&AppSettings::whats_new_last_seen_version>("whats_new_last_seen_version",
            "The app version whose What's New the user has already seen. Fresh installs\n"
            "default to the current version (nothing is \"new\" to them). Existing users\n"
            "upgrading from before this key existed are blanked by the migration so they\n"
            "see the current release's notes — see `apply_settings_migrations`."),
        setting<&AppSettings::selected_model>("selected_model"),
        setting<&AppSettings::onboarding_completed>("onboarding_completed"),
        setting<&AppSettings::always_on_microphone>("always_on_microphone"),
        setting<&AppSettings::selected_microphone>("selected_microphone"),
        setting<&AppSettings::selected_channel>("selected_channel",
            "Which input channel to use on the selected microphone device.\n"
            "None means \"average all channels\" (original behavior)."),
        setting<&AppSettings::clamshell_microphone>("clamshell_microphone"),
        setting<&AppSettings::selected_output_device>("selected_output_device"),
        setting<&AppSettings::translate_to_english>("translate_to_english"),
        setting<&AppSettings::selected_language>("selected_language"),
        setting<&AppSettings::spoken_languages>("spoken_languages",
            "Every language the person dictates in (codes, e.g. [\"en\", \"zh\"]),\n"
            "picked during onboarding. Empty until then."),
        setting<&AppSettings::overlay_position>("overlay_position"),
        setting<&AppSettings::debug_mode>("debug_mode"),
        setting<&AppSettings::log_level>("log_level"),
        setting<&AppSettings::custom_words>("custom_words", "", Field::Secret),
        setting<&AppSettings::model_unload_timeout>("model_unload_timeout"),
        setting<&AppSettings::word_correction_threshold>("word_correction_threshold"),
        setting<&AppSettings::history_limit>("history_limit").read_by<read_history_limit>(),
        setting<&AppSettings::recording_retention_period>(
            "recording_retention_period", "How long recordings are kept; their text outlives them."),
        setting<&AppSettings::text_retention_period>(
            "text_retention_period", "How long dictated text is kept. `Never` deletes nothing."),
        setting<&AppSettings::history_paused>(
            "history_paused", "Dictations leave no trace in History while this is on."),
        setting<&AppSettings::reader_voice>("reader_voice"),
        setting<&AppSettings::reader_speed>("reader_speed"),
        setting<&AppSettings::paste_method>("paste_method"),
        setting<&AppSettings::clipboard_handling>("clipboard_handling"),
        setting<&AppSettings::auto_submit>("auto_submit"),
        setting<&AppSettings::auto_submit_key>("auto_submit_key"),
        setting<&AppSettings::post_process_enabled>("post_process_enabled"),
        setting<&AppSettings::post_process_provider_id>("post_process_provider_id"),
        setting<&AppSettings::post_process_providers>("post_process_providers")
            .absent_is<default_post_process_providers>(),
        setting<&AppSettings::post_process_api_keys>("post_process_api_keys", "", Field::Secret)
            .absent_is<default_post_process_api_keys>(),
        setting<&AppSettings::post_process_models>("post_process_models").absent_is<default_post_process_models>(),
        setting<&AppSettings::post_process_prompts>("post_process_prompts").absent_is<default_post_process_prompts>(),
        setting<&AppSettings::post_process_selected_prompt_id>("post_process_selected_prompt_id"),
        setting<&AppSettings::mute_while_recording>("mute_while_recording"),
        setting<&AppSettings::append_trailing_space>("append_trailing_space"),
        setting<&AppSettings::app_language>("app_language").absent_is<default_app_language>(),
        setting<&AppSettings::theme>("theme"),
        setting<&AppSettings::experimental_enabled>("experimental_enabled"),
        setting<&AppSettings::lazy_stream_close>("lazy_stream_close"),
        setting<&AppSettings::airpods_mode>("airpods_mode",
            "Experimental, macOS only: move a Bluetooth headset (AirPods) to this\n"
            "Mac while recording, so its microphone does not return silence while\n"
            "another Apple device is playing through it."),
        setting<&AppSettings::keyboard_implementation>("keyboard_implementation"),
        setting<&AppSettings::show_tray_icon>("show_tray_icon"),
        setting<&AppSettings::paste_delay_ms>("paste_delay_ms"),
        setting<&AppSettings::paste_delay_after_ms>("paste_delay_after_ms"),
        setting<&AppSettings::reliable_paste>("reliable_paste",
            "Debug-gated (\"beta\") receipt-sequenced paste: restore the clipboard only\n"
            "after the target app actually reads the transcript, instead of after a\n"
            "fixed delay. See `paste_tx`. macOS and Windows only."),
        setting<&AppSettings::typing_tool>("typing_tool"),
        setting<&AppSettings::external_script_path>("external_script_path"),
        setting<&AppSettings::filler_word_removal_enabled>("filler_word_removal_enabled"),
        setting<&AppSettings::custom_filler_words>("custom_filler_words", "", Field::Secret),
        setting<&AppSettings::chinese_script>("chinese_script",
            "Fresh installs default from the OS locale; existing stores are migrated\n"
            "in `apply_settings_migrations`."),
        setting<&AppSettings::transcribe_accelerator>("transcribe_accelerator"),
        setting<&AppSettings::transcribe_gpu_device>("transcribe_gpu_device",
            "Stable ostrel device selector. This is derived from the backend's\n"
            "`device_id` when available (or its name for backends such as Metal),\n"
            "never from the process-local device registry index.")
            .read_by<read_gpu_device>(),
        setting<&AppSettings::extra_recording_buffer_ms>("extra_recording_buffer_ms"),
        setting<&AppSettings::vad_enabled>("vad_enabled"),
        setting<&AppSettings::vad_backend>(
            "vad_backend", "Experimental detector implementation. Silero remains the stable default."),
        setting<&AppSettings::long_form_chunking>("long_form_chunking",
            "Decode long audio in chunks cut at pauses, for models whose accuracy\n"
            "degrades on long audio. Independent of `vad_enabled`, which only\n"
            "decides whether silence is dropped from recordings."),
        setting<&AppSettings::language_detection>("language_detection"),
        setting<&AppSettings::language_detection_window_secs>("language_detection_window_secs",
            "Seconds of speech the language detector hears (debug). Read through\n"
            "[`AppSettings::language_detection_window_samples`], which clamps it."),
        setting<&AppSettings::overlay_style>("overlay_style",
            "Which recording overlay to show: None / Minimal / Live. Streaming mode is\n"
            "not gated on this — that follows model capability. Migrated from the old\n"
            "`overlay_position` (position `none` → style `None`)."),
    };
    static constexpr Type type = record<AppSettings>("AppSettings",
        "The record-wide default (backed by the record's own default value)\n"
        "guarantees every field — including ones added in the future — falls back to\n"
        "its `get_default_settings()` value when missing from a stored settings\n"
        "object, so a partial store can never fail the whole load.\n"
        "Field-level defaults below take precedence where present.",
        fields);
    return type;
}

template<>
Type const& type_of<SettingChangedEvent>()
{
    static constexpr Field fields[] = {
        field<&SettingChangedEvent::setting>("setting", "Its name in `AppSettings`."),
        field<&SettingChangedEvent::value>("value"),
    };
    static constexpr Type type = record<SettingChangedEvent>(
        "SettingChangedEvent", "A setting that something else than its row has changed.", fields);
    return type;
}

}
