#include "src/commands/command_table.h"

#include "src/commands/application.h"
#include "src/commands/audio.h"
#include "src/commands/history.h"
#include "src/commands/models.h"
#include "src/commands/post_processing.h"
#include "src/commands/secure_input.h"
#include "src/commands/settings.h"
#include "src/desktop/overlay.h"
#include "src/dictation/cancel.h"
#include "src/history/history_export.h"
#include "src/history/history_stats.h"
#include "src/key_presses/key_presses.h"
#include "src/models/model_manager.h"
#include "src/reader/reader.h"
#include "src/reader/voices.h"
#include "src/shortcut/change_binding.h"
#include "src/shortcut/key_recording.h"
#include "src/transcription/accelerators.h"
#include "src/transcription/file_jobs.h"
#include "src/transcription/loaded_model.h"
#include "src/transcription/model_load_status.h"

namespace sorvek {

template<>
constexpr std::string_view state_key<NoticeStore> = "store";
template<>
constexpr std::string_view state_key<ShortcutKeeper> = "shortcuts";

static LanguageStatus get_language_status(Shell& shell, State<ModelManager> models, std::string model_id)
{
    return compute_language_status(load_settings(shell), models->get_model_info(model_id).value_or(ModelInfo {}),
        models->language_detector_path().has_value());
}

std::span<Command const> command_table()
{
    static Command const table[] = {
        command("change_binding", "", { "id", "binding" }, change_binding),
        command("reset_binding", "", { "id" }, reset_binding),
        command("change_shortcut_activation_setting", "", { "activation" }, change<&AppSettings::shortcut_activation>),
        command("change_hold_threshold_ms_setting", "", { "ms" }, change<&AppSettings::hold_threshold_ms>),
        command("change_audio_feedback_setting", "", { "enabled" }, change<&AppSettings::audio_feedback>),
        command("change_audio_feedback_volume_setting", "", { "volume" }, change<&AppSettings::audio_feedback_volume>),
        command("change_sound_theme_setting", "", { "theme" },
            change_by_name<&AppSettings::sound_theme, SoundTheme::Marimba>),
        command("change_theme_setting", "", { "theme" }, change_theme_setting),
        command("change_start_hidden_setting", "", { "enabled" }, change_and_announce<&AppSettings::start_hidden>),
        command("change_autostart_setting", "", { "enabled" }, change_autostart_setting),
        command("change_translate_to_english_setting", "", { "enabled" }, change<&AppSettings::translate_to_english>),
        command("change_selected_language_setting", "", { "language" }, change_selected_language_setting),
        command("change_spoken_languages_setting", "", { "languages" }, change_spoken_languages_setting),
        command("change_overlay_position_setting", "", { "position" }, change_overlay_position_setting),
        command("change_overlay_style_setting", "", { "style" }, change_overlay_style_setting),
        command("change_debug_mode_setting", "", { "enabled" }, change_debug_mode_setting),
        command("change_word_correction_threshold_setting", "", { "threshold" },
            change<&AppSettings::word_correction_threshold>),
        command("change_extra_recording_buffer_setting", "", { "ms" }, change<&AppSettings::extra_recording_buffer_ms>),
        command("change_language_detection_setting", "", { "mode" }, change_language_detection_setting),
        command("change_language_detection_window_setting", "", { "secs" }, change_language_detection_window_setting),
        command("change_paste_delay_ms_setting", "", { "ms" }, change<&AppSettings::paste_delay_ms>),
        command("change_paste_delay_after_ms_setting", "", { "ms" }, change<&AppSettings::paste_delay_after_ms>),
        command("change_reliable_paste_setting", "", { "enabled" }, change<&AppSettings::reliable_paste>),
        command("change_paste_method_setting", "", { "method" },
            change_by_name<&AppSettings::paste_method, PasteMethod::CtrlV>),
        command("get_available_typing_tools", "", {}, [] { return std::vector<std::string> { "auto" }; }),
        command(
            "change_typing_tool_setting", "", { "tool" }, change_by_name<&AppSettings::typing_tool, TypingTool::Auto>),
        command("change_external_script_path_setting", "", { "path" }, change<&AppSettings::external_script_path>),
        command("change_clipboard_handling_setting", "", { "handling" },
            change_by_name<&AppSettings::clipboard_handling, ClipboardHandling::DontModify>),
        command("change_auto_submit_setting", "", { "enabled" }, change<&AppSettings::auto_submit>),
        command("change_auto_submit_key_setting", "", { "key" },
            change_by_name<&AppSettings::auto_submit_key, AutoSubmitKey::Enter>),
        command("change_post_process_enabled_setting", "", { "enabled" }, change_post_process_enabled_setting),
        command("change_experimental_enabled_setting", "", { "enabled" }, change<&AppSettings::experimental_enabled>),
        command("change_post_process_base_url_setting", "", { "provider_id", "base_url" },
            change_post_process_base_url_setting),
        command("change_post_process_api_format_setting", "", { "provider_id", "api_format" },
            change_post_process_api_format_setting),
        command("change_post_process_api_key_setting", "", { "provider_id", secret("api_key") },
            change_post_process_api_key_setting),
        command("change_post_process_model_setting", "", { "provider_id", "model" }, change_post_process_model_setting),
        command("set_post_process_provider", "", { "provider_id" }, set_post_process_provider),
        task("fetch_post_process_models", "", { "provider_id" }, fetch_post_process_models),
        command("add_post_process_prompt", "", { secret("name"), secret("prompt") }, add_post_process_prompt),
        command(
            "update_post_process_prompt", "", { "id", secret("name"), secret("prompt") }, update_post_process_prompt),
        command("delete_post_process_prompt", "", { "id" }, delete_post_process_prompt),
        command("set_post_process_selected_prompt", "", { "id" }, set_post_process_selected_prompt),
        command("update_custom_words", "", { secret("words") }, change<&AppSettings::custom_words>),
        command("suspend_all_bindings",
            "Temporarily unregister all bindings while the user is recording a\n"
            "shortcut in the UI. This avoids firing actions while keys are recorded.",
            {},
            [](State<ShortcutKeeper> shortcuts) -> Result<> {
                shortcuts->suspend_all_shortcuts();
                return {};
            }),
        command("resume_all_bindings", "Re-register all bindings after the user has finished recording.", {},
            [](State<ShortcutKeeper> shortcuts) -> Result<> {
                shortcuts->resume_all_shortcuts();
                return {};
            }),
        command("change_mute_while_recording_setting", "", { "enabled" }, change<&AppSettings::mute_while_recording>),
        command("change_append_trailing_space_setting", "", { "enabled" }, change<&AppSettings::append_trailing_space>),
        command("change_lazy_stream_close_setting", "", { "enabled" }, change<&AppSettings::lazy_stream_close>),
        command("change_vad_enabled_setting", "", { "enabled" }, change<&AppSettings::vad_enabled>),
        command("change_long_form_chunking_setting", "", { "enabled" }, change<&AppSettings::long_form_chunking>),
        task("change_vad_backend_setting", "", { "backend" }, change_vad_backend_setting),
        command("change_filler_word_removal_enabled_setting", "", { "enabled" },
            change<&AppSettings::filler_word_removal_enabled>),
        command("change_chinese_script_setting", "", { "script" }, change<&AppSettings::chinese_script>),
        command("change_app_language_setting", "", { "language" }, change_app_language_setting),
        command("change_update_checks_setting", "", { "enabled" }, change_update_checks_setting),
        command("change_show_whats_new_on_update_setting", "", { "enabled" },
            change_and_announce<&AppSettings::show_whats_new_on_update>),
        command("change_whats_new_last_seen_version_setting", "", { "version" },
            change_whats_new_last_seen_version_setting),
        command("change_keyboard_implementation_setting",
            "Change the keyboard implementation with runtime switching.\n"
            "This will unregister all shortcuts from the old implementation,\n"
            "validate shortcuts for the new implementation (resetting invalid ones to defaults),\n"
            "and register them with the new implementation.",
            { "implementation" }, change_keyboard_implementation_setting),
        command("get_keyboard_implementation", "Get the current keyboard implementation", {},
            [](Shell& shell) { return std::string { enum_name(load_settings(shell).keyboard_implementation) }; }),
        command("change_show_tray_icon_setting", "", { "enabled" }, change_show_tray_icon_setting),
        command("change_transcribe_accelerator_setting", "", { "accelerator" }, change_transcribe_accelerator_setting),
        command("change_transcribe_gpu_device", "", { "device" }, change_transcribe_gpu_device),
        task("get_available_accelerators",
            "Return which accelerators and GPU devices are available for this build.\n"
            "\n"
            "The first call takes as long as the speech engine needs to find the GPU\n"
            "devices: it loads graphics libraries and probes hardware. So this runs on a\n"
            "thread of its own and the pages stay responsive, and the program asks once\n"
            "at its start, which later calls profit from.",
            {},
            [](State<LoadedModel> loaded_model) {
                return compute_available_accelerators(*loaded_model->engine().shared);
            }),
        command("start_tarvo_keys_recording", "Start key recording mode", { "binding_id" }, start_key_recording),
        command("stop_tarvo_keys_recording", "Stop key recording mode", {}, stop_key_recording),
        command("get_secure_input_status", "", {}, [] { return SecureInputStatus {}; }),
        task("run_keyboard_diagnostic", "", { "duration_secs" },
            [](std::optional<std::uint32_t>) -> Result<KeyboardDiagnosticReport> {
                return fail(Error::Kind::Unavailable, "The keyboard diagnostic is only supported on macOS");
            }),
        command("trigger_update_check", "", {}, trigger_update_check),
        command("show_main_window_command", "", {}, show_main_window_command),
        command("is_no_tray_flag_set", "Whether `--no-tray` was passed; the settings page then treats the tray as off.",
            {}, is_no_tray_flag_set),
        command("cancel_operation", "", {}, cancel_current_operation),
        command("is_portable", "", {}, is_portable),
        command("is_update_checks_locked", "", {}, is_update_checks_locked),
        command("get_app_dir_path", "", {}, get_app_dir_path),
        command("get_app_settings", "", {}, get_app_settings),
        command("get_default_settings", "", {}, [] { return Result<AppSettings> { get_default_settings() }; }),
        command("get_log_dir_path", "", {}, get_log_dir_path),
        command("set_log_level", "", { "level" }, set_log_level),
        command("open_recordings_folder", "", {}, open_recordings_folder),
        command("open_log_dir", "", {}, open_log_dir),
        command("open_app_data_dir", "", {}, open_app_data_dir),
        command("check_apple_intelligence_available",
            "Check if Apple Intelligence is available on this device.\n"
            "Called by the frontend when the user selects Apple Intelligence provider.",
            {}, [] { return false; }),
        command("initialize_input_simulator",
            "Try to initialize the keyboard and mouse input simulator.\n"
            "On macOS, this returns an error when accessibility permissions are not granted.",
            {}, initialize_input_simulator),
        command("initialize_shortcuts",
            "Initialize keyboard shortcuts.\n"
            "On macOS, this should be called after accessibility permissions are granted.\n"
            "This is idempotent - calling it multiple times is safe.",
            {}, initialize_shortcuts),
        command("get_shortcut_service",
            "What the desktop does for the shortcuts. `settings-changed` tells when it changes.", {},
            get_shortcut_service),
        command("complete_onboarding",
            "Mark onboarding as finished; called when its last screen closes, so quitting\n"
            "midway resumes the flow.",
            {}, complete_onboarding),
        task("get_available_models", "", {},
            [](State<ModelManager> models) -> Result<std::vector<ModelInfo>> {
                return models->get_available_models();
            }),
        task("get_model_info", "", { "model_id" },
            [](State<ModelManager> models, std::string id) -> Result<std::optional<ModelInfo>> {
                return models->get_model_info(id);
            }),
        task("download_model", "", { "model_id" },
            [](State<ModelManager> models, std::string id) { return models->download_model(id); }),
        task("download_language_detector",
            "Download the language detector on its own. Progress, completion,\n"
            "cancellation and failure use the model download events under\n"
            "`LANGUAGE_DETECTOR_ID`.",
            {}, [](State<ModelManager> models) { return models->download_language_detector(); }),
        task("is_language_detector_downloaded", "Whether the language detector is on disk.", {},
            [](State<ModelManager> models) { return models->language_detector_path().has_value(); }),
        task("delete_model", "", { "model_id" }, delete_model),
        task("get_retired_models", "", {}, [](State<ModelManager> models) { return models->get_retired_models(); }),
        task("delete_retired_model", "", { "model_id" }, delete_retired_model),
        task("cancel_download", "", { "model_id" },
            [](State<ModelManager> models, std::string id) -> Result<> {
                models->cancel_download(id);
                return {};
            }),
        task("set_active_model", "", { "model_id" },
            [](Shell& shell, std::string id) { return switch_active_model(shell, id); }),
        task("get_current_model", "", {},
            [](Shell& shell) -> Result<std::string> { return load_settings(shell).selected_model; }),
        task("get_transcription_model_status", "", {},
            [](State<LoadedModel> loaded_model) -> Result<std::optional<std::string>> {
                return loaded_model->current_model();
            }),
        task("is_model_loading", "Whether no model is loaded.", {},
            [](State<LoadedModel> loaded_model) -> Result<bool> { return !loaded_model->current_model().has_value(); }),
        task("rescan_local_models",
            "Re-scan local sources (custom models dir + shared HF cache) for models added\n"
            "since launch",
            {},
            [](State<ModelManager> models) -> Result<> {
                models->rescan();
                return {};
            }),
        task("update_microphone_mode", "", { "always_on" }, update_microphone_mode),
        command("get_microphone_mode", "", {},
            [](Shell& shell) -> Result<bool> { return load_settings(shell).always_on_microphone; }),
        command("get_windows_microphone_permission_status", "", {}, get_windows_microphone_permission_status),
        command("open_microphone_privacy_settings", "", {}, open_microphone_privacy_settings),
        task("get_available_microphones", "", {}, get_available_microphones),
        task("set_selected_microphone", "", { "device_name" }, set_selected_microphone),
        command("get_selected_microphone", "", {}, chosen_device<&AppSettings::selected_microphone>),
        task("get_available_output_devices", "", {}, get_available_output_devices),
        command(
            "set_selected_output_device", "", { "device_name" }, choose_device<&AppSettings::selected_output_device>),
        command("get_selected_output_device", "", {}, chosen_device<&AppSettings::selected_output_device>),
        task("play_test_sound", "", { "sound_type" }, play_test_sound),
        command("check_custom_sounds", "", {}, check_custom_sounds),
        command("set_clamshell_microphone", "", { "device_name" }, choose_device<&AppSettings::clamshell_microphone>),
        command("get_clamshell_microphone", "", {}, chosen_device<&AppSettings::clamshell_microphone>),
        command("is_recording", "", {}, [](State<AudioRecordingManager> audio) { return audio->recording_active(); }),
        task("get_microphone_channels", "", { "device_name" }, get_microphone_channels),
        task("set_selected_channel", "", { "channel" }, set_selected_channel),
        task("change_airpods_mode_setting", "", { "enabled" }, change_airpods_mode_setting),
        command("set_model_unload_timeout", "", { "timeout" },
            [](Shell& shell, ModelUnloadTimeout timeout) {
                (void)change<&AppSettings::model_unload_timeout>(shell, timeout);
            }),
        command("get_model_load_status", "", {},
            [](State<LoadedModel> loaded_model) -> Result<ModelLoadStatus> {
                return ModelLoadStatus { .is_loaded = loaded_model->info().has_value(),
                    .current_model = loaded_model->current_model() };
            }),
        task("get_language_status", "The language transcription on `model_id` will use, for the picker.",
            { "model_id" }, get_language_status),
        task("unload_model_manually", "", {}, unload_model_manually),
        task("get_history_entries", "", { "cursor", "limit", secret("query"), "saved_only" }, get_history_entries),
        task("toggle_history_entry_saved", "", { "id" },
            [](State<HistoryManager> history, std::int64_t id) { return history->toggle_entry_saved(id); }),
        task("get_audio_file_path", "", { "file_name" }, get_audio_file_path),
        task("delete_history_entry", "", { "id" },
            [](State<TranscriptionJobQueue> jobs, State<HistoryManager> history, std::int64_t id) {
                jobs->cancel(id);
                return history->delete_entry(id);
            }),
        command("retry_history_entry_transcription",
            "Queues the entry to be transcribed again with the current model. Its\n"
            "progress and outcome arrive as `TranscriptionJob` events.",
            { "id" },
            [](State<TranscriptionJobQueue> jobs, std::int64_t id) {
                jobs->enqueue(id, TranscriptionJobQueue::Place::Front);
            }),
        command("cancel_history_entry_transcription",
            "Stops the entry's background transcription: a queued one is dropped, a\n"
            "running one stops after the chunk it is on. The entry keeps the text it\n"
            "had before.",
            { "id" }, [](State<TranscriptionJobQueue> jobs, std::int64_t id) { jobs->cancel(id); }),
        task("transcribe_file",
            "Adds an audio or video file to History and queues its transcription.\n"
            "Fails without adding anything if the file has no audio Tarvo can read.",
            { "path" },
            [](State<TranscriptionJobQueue> jobs, State<HistoryManager> history, std::string path) {
                return queue_file_transcription(*history, *jobs, path);
            }),
        task("update_history_limit", "", { "limit" }, update_history_limit),
        task("update_recording_retention_period", "", { "period" }, update_recording_retention_period),
        task("update_text_retention_period", "", { "period" }, update_text_retention_period),
        task("count_old_texts", "How many texts Keep Texts would delete at once with this choice.", { "period" },
            [](State<HistoryManager> history, RecordingRetentionPeriod period) {
                return history->count_old_texts(period);
            }),
        task("count_old_recordings", "The same for Keep Recordings.", { "period", "limit" },
            [](State<HistoryManager> history, RecordingRetentionPeriod period, std::uint64_t limit) {
                return history->count_old_recordings(period, limit);
            }),
        command("change_history_paused_setting", "", { "paused" }, change<&AppSettings::history_paused>),
        task("get_history_stats", "", {}, [](State<HistoryManager> history) { return count_dictations(*history); }),
        task("export_history", "Writes the entries shown to `path` (`.md` or `.txt`); returns how many.",
            { "path", secret("query"), "saved_only" },
            [](State<HistoryManager> history, std::string path, std::string query, bool saved_only) {
                return export_history(*history, { std::move(query), saved_only }, path);
            }),
        command("read_text_aloud", "", { secret("text") }, read_text_aloud),
        command("control_reader", "", { "action" }, control_reader),
        command("get_reader_status", "", {}, get_reader_status),
        command("change_reader_voice_setting", "", { "voice" }, change_reader_voice_setting),
        command("change_reader_speed_setting", "", { "speed" }, change_reader_speed_setting),
        command("get_voice_download_status", "", {}, get_voice_download_status),
        command("download_voices", "Returns at once; progress arrives as `VoiceDownloadStatus` events.", {},
            download_voices),
        command("cancel_voice_download", "", {}, cancel_voice_download),
        task("delete_voices", "", {}, delete_voices),
        command("is_laptop",
            "Stub implementation for non-macOS platforms\n"
            "Always returns false since laptop detection is macOS-specific",
            {}, [] { return Result<bool> { false }; }),
        command("get_active_notices", "", {}, [](State<NoticeStore> store) { return store->notices(); }),
        command("dismiss_notice",
            "The user is done with a notice. Matching the code leaves alone a newer\n"
            "notice that replaced it after the user's view was drawn.",
            { "source", "code" },
            [](Shell& shell, NoticeSource source, NoticeCode code) { clear_notice(shell, source, code); }),
        command("dismiss_overlay_notice", "Hides the overlay notice; it stays active in the tray and footer.", {},
            dismiss_overlay_notice),
    };
    return table;
}

}
