#include "libs/base/log_targets.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/shell/fake/desktop.h"
#include "src/commands/audio.h"
#include "src/commands/command_table.h"
#include "src/commands/history.h"
#include "src/commands/settings.h"
#include "src/desktop/overlay.h"
#include "src/settings/settings.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace sorvek;

namespace {

class Commands : public testing::Test {
protected:
    // Calls a command as a page does. Gives the events that it sent, then its reply.
    std::string call(std::string command, std::string arguments)
    {
        std::string seen;
        auto const watching
            = shell.watch_events([&](ShellEvent const& event) { seen += event.name + " " + event.json + ", "; });
        shell.run([&] {
            dispatcher.dispatch_invoke({ std::move(command), std::move(arguments), [&](CommandReply reply) {
                                            seen += reply ? *reply : "error: " + reply.error();
                                            shell.request_exit(0);
                                        } });
        });
        return seen;
    }
    std::string stored(std::string_view setting)
    {
        return json_text((*parse_json<Json>(json_text(load_settings(shell))))[setting]);
    }

    FakeUserFolders user;
    Shell shell;
    CommandDispatcher dispatcher { shell, command_table() };
};

TEST_F(Commands, ChangeWhatTheHistoryKeeps)
{
    shell.manage(HistoryManager::create(shell).value());
    EXPECT_EQ(call("update_text_retention_period", R"({"period":"weeks"})"), "error: Invalid retention period: weeks");
    EXPECT_EQ(stored("text_retention_period"), R"("never")");
    HistoryEntry old;
    old.transcription_text = "text";
    ASSERT_TRUE(shell.find<HistoryManager>()->save_history_entry(old));
    call("update_text_retention_period", R"({"period":"months3"})");
    EXPECT_EQ(stored("text_retention_period"), R"("months3")");
    EXPECT_EQ(shell.find<HistoryManager>()->get_entry_by_id(1).value(), std::nullopt);
}

TEST_F(Commands, ChangeSettings)
{
    struct Case {
        char const *command, *arguments, *seen, *setting, *stored;
    };
    Case const cases[] = {
        { "change_hold_threshold_ms_setting", R"({"ms":0})", "null", "hold_threshold_ms", "0" },
        { "change_hold_threshold_ms_setting", R"({"ms":-5})",
            "error: invalid args `ms` for command `change_hold_threshold_ms_setting`: invalid value: integer `-5`, "
            "expected u64",
            "hold_threshold_ms", "0" },
        { "change_shortcut_activation_setting", R"({"activation":{"toggle":null}})", "null", "shortcut_activation",
            R"("toggle")" },
        { "change_shortcut_activation_setting", R"({"activation":"Push_to_talk"})",
            "error: invalid args `activation` for command `change_shortcut_activation_setting`: unknown variant "
            "`Push_to_talk`, expected one of `toggle`, `push_to_talk`, `hold_or_toggle`",
            "shortcut_activation", R"("toggle")" },
        { "change_audio_feedback_volume_setting", R"({"volume":7.5})", "null", "audio_feedback_volume", "7.5" },
        { "change_sound_theme_setting", R"({"theme":"pop"})", "null", "sound_theme", R"("pop")" },
        { "change_sound_theme_setting", R"({"theme":"Pop"})", "null", "sound_theme", R"("marimba")" },
        { "change_theme_setting", R"({"theme":"dark"})", R"(theme-changed "dark", null)", "theme", R"("dark")" },
        { "change_theme_setting", R"({"theme":"Dark"})", R"(theme-changed "system", null)", "theme", R"("system")" },
        { "change_overlay_position_setting", R"({"position":"top"})", "null", "overlay_position", R"("top")" },
        { "change_overlay_position_setting", R"({"position":"none"})", "null", "overlay_position", R"("bottom")" },
        { "change_overlay_style_setting", R"({"style":"huge"})", "null", "overlay_style", R"("minimal")" },
        { "change_start_hidden_setting", R"({"enabled":true})",
            R"(settings-changed {"setting":"start_hidden","value":true}, null)", "start_hidden", "true" },
        { "change_selected_language_setting", R"({"language":"xx"})",
            R"(settings-changed {"setting":"selected_language","value":"xx"}, null)", "selected_language", R"("xx")" },
        { "change_whats_new_last_seen_version_setting", R"({"version":" 1.2\n"})",
            R"(settings-changed {"setting":"whats_new_last_seen_version","value":"1.2"}, null)",
            "whats_new_last_seen_version", R"("1.2")" },
        { "change_update_checks_setting", R"({"enabled":false})",
            "error: Update checks are disabled by system configuration (TARVO_DISABLE_UPDATER)",
            "update_checks_enabled", "true" },
        { "change_language_detection_window_setting", R"({"secs":1000})", "null", "language_detection_window_secs",
            "30" },
        { "change_language_detection_window_setting", R"({"secs":0})", "null", "language_detection_window_secs", "2" },
        { "change_external_script_path_setting", R"({"path":""})", "null", "external_script_path", R"("")" },
        { "change_external_script_path_setting", "{}", "null", "external_script_path", "null" },
        { "update_custom_words", R"({"words":["a","a",""]})", "null", "custom_words", R"(["a","a",""])" },
        { "update_custom_words", R"({"words":["Smith",7]})",
            "error: invalid args `words` for command `update_custom_words`: invalid type: integer, expected a string",
            "custom_words", R"(["a","a",""])" },
        { "change_chinese_script_setting", R"({"script":"traditional"})", "null", "chinese_script",
            R"("traditional_tw")" },
        { "change_reader_speed_setting", R"({"speed":5})", "null", "reader_speed", "3.0" },
        { "change_reader_voice_setting", R"({"voice":"f1"})", "error: Unknown voice: f1", "reader_voice", R"("F1")" },
        { "set_selected_output_device", R"({"deviceName":"Default"})", "null", "selected_output_device",
            R"("Default")" },
        { "set_selected_output_device", R"({"deviceName":"default"})", "null", "selected_output_device", "null" },
        { "set_clamshell_microphone", R"({"deviceName":"USB"})", "null", "clamshell_microphone", R"("USB")" },
        { "get_clamshell_microphone", "{}", R"("USB")", "clamshell_microphone", R"("USB")" },
        { "get_selected_microphone", "{}", R"("default")", "selected_microphone", "null" },
        { "set_log_level", R"({"level":"WARN"})", "null", "log_level", R"("warn")" },
        { "complete_onboarding", "{}", "null", "onboarding_completed", "true" },
    };
    for (auto const& c : cases) {
        EXPECT_EQ(call(c.command, c.arguments), c.seen) << c.command;
        EXPECT_EQ(stored(c.setting), c.stored) << c.command << c.arguments;
    }
    EXPECT_EQ(FILE_LOG_LEVEL, 2);
}

TEST_F(Commands, HideTheCardFromWhoWantsNone)
{
    shell.manage<Windows>(std::make_shared<FakeWindows>());
    shell.manage(std::make_shared<Overlay>(shell, true));
    show_recording_overlay(shell, OverlayMode::Recording);
    auto seen = call("change_overlay_style_setting", R"({"style":"none"})");
    seen += call("change_overlay_position_setting", R"({"position":"top"})"); // It comes after what the first one does.
    EXPECT_NE(seen.find(R"(show-overlay "recording", hide-overlay null)"), seen.npos) << seen;
}

TEST_F(Commands, EditPostProcessing)
{
    struct Case {
        char const *command, *arguments, *seen;
    };
    Case const cases[] = {
        { "set_post_process_provider", R"({"provider_id":"openai"})",
            "error: invalid args `providerId` for command `set_post_process_provider`: command "
            "set_post_process_provider missing required key providerId" },
        { "set_post_process_provider", R"({"providerId":"OpenAI"})", "error: Provider 'OpenAI' not found" },
        { "set_post_process_provider", R"({"providerId":"custom"})", "null" },
        { "change_post_process_base_url_setting", R"({"providerId":"openai","baseUrl":"x"})",
            "error: Provider 'OpenAI' does not allow editing the base URL" },
        { "change_post_process_base_url_setting", R"({"providerId":"custom","baseUrl":"x"})", "null" },
        { "change_post_process_api_format_setting", R"({"providerId":"groq","apiFormat":"openai"})",
            "error: Provider 'Groq' does not allow changing the API format" },
        { "change_post_process_api_key_setting", R"({"providerId":"none","apiKey":"sk-1"})",
            "error: Provider 'none' not found" },
        { "change_post_process_api_key_setting", R"({"providerId":"custom","apiKey":"sk-1"})", "null" },
        { "delete_post_process_prompt", R"({"id":"?"})", "error: Cannot delete the last prompt" },
        { "set_post_process_selected_prompt", R"({"id":"?"})", "error: Prompt with id '?' not found" },
    };
    for (auto const& c : cases)
        EXPECT_EQ(call(c.command, c.arguments), c.seen) << c.command;
    auto const settings = load_settings(shell);
    EXPECT_EQ(settings.post_process_provider_id, "custom");
    EXPECT_EQ(settings.post_process_api_keys.at("custom").text(), "sk-1");
    EXPECT_EQ(settings.post_process_providers.back().base_url, "x");
}

TEST_F(Commands, NeverGiveTwoPromptsOneId)
{
    auto const add
        = [&] { return *parse_json<LLMPrompt>(call("add_post_process_prompt", R"({"name":"n","prompt":"p"})")); };
    std::vector<LLMPrompt> const added { add(), add(), add() }; // Some fall into the same millisecond.
    auto const first = load_settings(shell).post_process_prompts.front().id;
    EXPECT_EQ(call("set_post_process_selected_prompt", R"({"id":")" + added[1].id + R"("})"), "null");
    EXPECT_EQ(call("delete_post_process_prompt", R"({"id":")" + added[1].id + R"("})"), "null");
    auto const settings = load_settings(shell);
    EXPECT_EQ(settings.post_process_prompts.size(), 3u);
    EXPECT_EQ(settings.post_process_prompts.back(), added[2]);
    EXPECT_EQ(settings.post_process_selected_prompt_id, first);
}

TEST_F(Commands, ChangeShortcuts)
{
    shell.manage(std::make_shared<ShortcutKeeper>(shell));
    change<&AppSettings::keyboard_implementation>(shell, KeyboardImplementation::None);
    struct Case {
        char const *command, *arguments, *seen;
    };
    Case const cases[] = {
        { "change_binding", R"({"id":"transcribe","binding":" "})", "error: Binding cannot be empty" },
        { "change_binding", R"({"id":"reader_stop","binding":"f9"})",
            R"({"success":false,"binding":null,"error":"Binding with id 'reader_stop' not found in defaults"})" },
        { "reset_binding", R"({"id":"reader_stop"})", "error: Binding with id 'reader_stop' not found" },
        { "change_binding", R"({"id":"cancel","binding":"f9"})",
            R"({"success":true,"binding":{"id":"cancel","name":"Cancel","description":"Cancels the current recording.",)"
            R"("default_binding":"escape","current_binding":"f9"},"error":null})" },
    };
    for (auto const& c : cases)
        EXPECT_EQ(call(c.command, c.arguments), c.seen) << c.arguments;
    EXPECT_EQ(load_settings(shell).bindings.at("cancel").current_binding, "f9");
}

TEST_F(Commands, TellTheMicrophonePermission)
{
    using enum PermissionAccess;
    struct Case {
        PermissionAccess device, app, desktop_app, overall;
    };
    Case const cases[] = {
        { Denied, Allowed, Allowed, Denied },
        { Allowed, Unknown, Allowed, Allowed },
        { Allowed, Denied, Allowed, Allowed },
        { Allowed, Denied, Unknown, Denied },
        { Allowed, Allowed, Denied, Denied },
        { Unknown, Allowed, Unknown, Unknown },
        { Allowed, Allowed, Unknown, Allowed },
    };
    for (auto const& c : cases)
        EXPECT_EQ(overall_access(c.device, c.app, c.desktop_app), c.overall);

    user.set_system_value("HKEY_CURRENT_USER",
        R"(Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)", "Value",
        "DENY");
    EXPECT_EQ(call("get_windows_microphone_permission_status", "{}"),
        R"({"supported":true,"overall_access":"denied","device_access":"unknown","app_access":"denied",)"
        R"("desktop_app_access":"unknown"})");
}

}
