#pragma once
#include "libs/base/log.h"
#include "libs/base/record.h"
#include "libs/base/version.h"
#include "src/languages/language_codes.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The user's settings: one record, read whole and changed through one function.
//
//     if (load_settings(shell).translate_to_english) …
//
//     auto const settings = update_settings(shell, [&](AppSettings& changed) { changed.hold_threshold_ms = ms; });
//     shell.emit(settings_changed, …);                             // Effects follow after the change.
namespace sorvek {

class Shell;

enum class ShortcutActivation {
    Toggle,       // Press to start, press again to stop.
    PushToTalk,   // Hold to record, release to stop.
    HoldOrToggle, // A press of hold_threshold_ms or longer is PushToTalk, a shorter one Toggle.
};
enum class SoundTheme { Marimba, Pop, Custom };
enum class Theme { System, Light, Dark };
enum class OverlayPosition { Top, Bottom };
enum class OverlayStyle {
    None,
    Minimal,
    Live, // grows to show the text while the user speaks
};
enum class ModelUnloadTimeout { Never, Immediately, Min2, Min5, Min10, Min15, Hour1, Sec15 };
enum class RecordingRetentionPeriod {
    Never,         // deletes nothing
    PreserveLimit, // keeps the newest history_limit recordings
    Days3,
    Weeks2,
    Months3,
};
enum class PasteMethod {
    CtrlV,
    Direct, // types the text
    None,   // The text goes to the history and the clipboard only.
    ShiftInsert,
    CtrlShiftV,
    ExternalScript,
};
enum class ClipboardHandling { DontModify, CopyToClipboard };
enum class AutoSubmitKey { Enter, CtrlEnter, CmdEnter };
enum class KeyboardImplementation {
    ShellGlobalShortcuts, // the desktop's own hotkeys
    TarvoKeys,            // the program's own key hook
    None,                 // Dictation starts through the command line only.
};
enum class TypingTool { Auto, Wtype, Kwtype, Dotool, Ydotool, Xdotool };
enum class TranscribeAcceleratorSetting { Auto, Cpu, Gpu };
enum class VadBackend { Silero, EnergyDetector };
enum class LanguageDetectionMode {
    WhenNeeded, // for models that can't detect the language themselves
    Always,     // for every model that doesn't stream
};
enum class PostProcessApiFormat { OpenAi, Anthropic };

struct ShortcutBinding {
    std::string id; // its key in `bindings`
    std::string name;
    std::string description;
    std::string default_binding; // "ctrl+shift+space"
    std::string current_binding;
    bool operator==(ShortcutBinding const&) const = default;
};

struct PostProcessProvider {
    std::string id;
    std::string label;
    std::string base_url;
    bool allow_base_url_edit = false;
    std::optional<std::string> models_endpoint; // a path below base_url
    bool supports_structured_output = false;
    PostProcessApiFormat api_format = PostProcessApiFormat::OpenAi;
    bool operator==(PostProcessProvider const&) const = default;
};

struct LLMPrompt {
    std::string id;
    std::string name;
    std::string prompt; // "${output}" stands for the transcript.
    bool operator==(LLMPrompt const&) const = default;
};

// A provider's API key. The settings file holds it in a form that only this user on this machine can read, and a log
// never holds it.
class ApiKey {
public:
    ApiKey() = default;
    explicit ApiKey(std::string text)
        : m_text(std::move(text))
    {
    }

    // As the user entered it. Empty: none is set, or the stored one comes from another user or machine.
    std::string const& text() const;
    bool is_readable() const { return m_is_readable; }
    // Takes what the user enters. An empty text leaves a key alone that can't be read here: nobody saw it to delete it.
    void enter(std::string text);

    // The form in the settings file. Reading takes a clear key as it stands.
    static ApiKey from_stored(std::string const& stored);
    std::string to_stored() const;

    bool operator==(ApiKey const&) const = default;

private:
    std::string m_text;
    bool m_is_readable = true; // If not, m_text is the stored form, and is written back as it is.
};
using SecretMap = std::map<std::string, ApiKey>; // by provider id

// The first values stand here. get_default_settings() fills in what is computed or longer than a line.
struct AppSettings {
    std::uint32_t settings_schema_version = 3;
    std::map<std::string, ShortcutBinding> bindings; // by binding id
    ShortcutActivation shortcut_activation = ShortcutActivation::HoldOrToggle;
    std::uint64_t hold_threshold_ms = 300;
    bool audio_feedback = false;
    float audio_feedback_volume = 1;
    SoundTheme sound_theme = SoundTheme::Marimba;
    bool start_hidden = false;
    bool autostart_enabled = false;
    bool update_checks_enabled = true;
    bool show_whats_new_on_update = true;
    std::string whats_new_last_seen_version { program_version() };
    std::string selected_model; // empty: none
    bool onboarding_completed = false;
    bool always_on_microphone = false;
    std::optional<std::string> selected_microphone;  // empty: the system's default
    std::optional<std::uint16_t> selected_channel;   // empty: the average of all
    std::optional<std::string> clamshell_microphone; // while the laptop's lid is closed
    std::optional<std::string> selected_output_device;
    bool translate_to_english = false;
    std::string selected_language = "auto";
    std::vector<std::string> spoken_languages; // empty until the onboarding
    OverlayPosition overlay_position = OverlayPosition::Bottom;
    bool debug_mode = false;
    LogLevel log_level = LogLevel::Debug;
    std::vector<std::string> custom_words;
    ModelUnloadTimeout model_unload_timeout = ModelUnloadTimeout::Min5;
    double word_correction_threshold = 0.18;
    std::uint64_t history_limit = 5; // Marked entries don't count.
    RecordingRetentionPeriod recording_retention_period = RecordingRetentionPeriod::Weeks2;
    RecordingRetentionPeriod text_retention_period = RecordingRetentionPeriod::Never;
    bool history_paused = false;
    std::string reader_voice = "F1";
    float reader_speed = 1;
    PasteMethod paste_method = PasteMethod::CtrlV;
    ClipboardHandling clipboard_handling = ClipboardHandling::DontModify;
    bool auto_submit = false;
    AutoSubmitKey auto_submit_key = AutoSubmitKey::Enter;
    bool post_process_enabled = false;
    std::string post_process_provider_id = "openai";
    std::vector<PostProcessProvider> post_process_providers;
    SecretMap post_process_api_keys;
    std::map<std::string, std::string> post_process_models; // by provider id
    std::vector<LLMPrompt> post_process_prompts;
    std::optional<std::string> post_process_selected_prompt_id;
    bool mute_while_recording = false;
    bool append_trailing_space = false;
    std::string app_language; // "pt-BR"
    Theme theme = Theme::System;
    bool experimental_enabled = false;
    bool lazy_stream_close = false;
    bool airpods_mode = false;
    KeyboardImplementation keyboard_implementation = KeyboardImplementation::TarvoKeys;
    bool show_tray_icon = true;
    std::uint64_t paste_delay_ms = 60;       // from the clipboard to the keys
    std::uint64_t paste_delay_after_ms = 60; // from the keys to the clipboard's old content
    bool reliable_paste = false;
    TypingTool typing_tool = TypingTool::Auto;
    std::optional<std::string> external_script_path;
    bool filler_word_removal_enabled = true;
    std::optional<std::vector<std::string>> custom_filler_words;
    ChineseScript chinese_script = ChineseScript::AsTranscribed;
    TranscribeAcceleratorSetting transcribe_accelerator = TranscribeAcceleratorSetting::Auto;
    std::optional<std::string> transcribe_gpu_device; // the device's key, never its position
    std::uint64_t extra_recording_buffer_ms = 0;
    bool vad_enabled = true;
    VadBackend vad_backend = VadBackend::Silero;
    bool long_form_chunking = true;
    LanguageDetectionMode language_detection = LanguageDetectionMode::WhenNeeded;
    std::uint32_t language_detection_window_secs = 5; // Read it through language_detection_window_samples().
    OverlayStyle overlay_style = OverlayStyle::Live;

    bool operator==(AppSettings const&) const = default;

    // At 16 kHz; between 2 and 30 seconds, whatever is set.
    std::size_t language_detection_window_samples() const;
    // The form in the settings file, API keys protected. Pages get json_text(settings), which has them as entered.
    Json to_json_value() const;
};

// These make json_text(), read_json() and log_text() work: log_text(settings) is fit for the log.
template<>
Type const& type_of<ShortcutActivation>();
template<>
Type const& type_of<SoundTheme>();
template<>
Type const& type_of<Theme>();
template<>
Type const& type_of<LogLevel>();
template<>
Type const& type_of<OverlayPosition>();
template<>
Type const& type_of<OverlayStyle>();
template<>
Type const& type_of<ModelUnloadTimeout>();
template<>
Type const& type_of<RecordingRetentionPeriod>();
template<>
Type const& type_of<PasteMethod>();
template<>
Type const& type_of<ClipboardHandling>();
template<>
Type const& type_of<AutoSubmitKey>();
template<>
Type const& type_of<KeyboardImplementation>();
template<>
Type const& type_of<TypingTool>();
template<>
Type const& type_of<ChineseScript>();
template<>
Type const& type_of<TranscribeAcceleratorSetting>();
template<>
Type const& type_of<VadBackend>();
template<>
Type const& type_of<LanguageDetectionMode>();
template<>
Type const& type_of<PostProcessApiFormat>();
template<>
Type const& type_of<ShortcutBinding>();
template<>
Type const& type_of<PostProcessProvider>();
template<>
Type const& type_of<LLMPrompt>();
template<>
Type const& type_of<ApiKey>();
template<>
Type const& type_of<SecretMap>();
template<>
Type const& type_of<AppSettings>();

// The settings of a first start. Any thread.
AppSettings get_default_settings();
std::vector<PostProcessProvider> default_post_process_providers();
SecretMap default_post_process_api_keys();
std::map<std::string, std::string> default_post_process_models();
std::vector<LLMPrompt> default_post_process_prompts();
std::string default_app_language();

// The current settings. Any thread, and cheap: ask again instead of keeping a copy. What is damaged, old or missing in
// the file is put right on the way, so this never fails once the program runs. If the file exists but can't be read,
// the first call ends the program with code 101.
AppSettings load_settings(Shell&);

// The only way to change a setting. No other change falls between reading and storing. Returns the settings as stored;
// the file follows 100 ms after the last change and at every orderly end. Any thread.
// `change` must be short. If it throws, nothing is stored; if it calls load_settings or update_settings, that call
// throws.
AppSettings update_settings(Shell&, std::move_only_function<void(AppSettings&)> change);

// For a process that may run beside the desktop program: should another process change the settings file meanwhile,
// this one leaves the file alone. Nor does it store the defaults of a first start before it changes one. Call it before
// the first load.
void share_settings_file(Shell&);

}
