/*
 * Checks reading, migrating, loading and changing the settings. The plain tests feed small JSON
 * texts straight to `read_json`, `log_text` and `apply_settings_migrations`. The fixture tests run
 * whole program starts instead: `start()` puts a Shell over an in-memory disk, `load_settings` and
 * `update_settings` work through it, and `end()` destroys it so that pending changes reach the
 * disk. The disk outlives the Shell, so a second `start()` sees what the first one left. The last
 * test does without the fake disk and watches a child process exit.
 */
#include "src/settings/settings.h"

#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/platform/key_protection.h"
#include "libs/shell/shell.h"
#include "src/settings/repair.h"

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace sorvek;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Keeps the bare message of each record that `passes` lets through, without its level. An empty
// `lines` therefore means that a start gave no cause for a warning.
class LogLines : public LogSink {
public:
    bool passes(LogLevel level, std::string_view) const override { return level <= LogLevel::Warn; }
    void write(LogRecord const& record) override { lines.emplace_back(record.message); }
    std::vector<std::string> lines;
};

// One start of the program, on a settings file that the test fills and looks at.
class SettingsTest : public testing::Test {
protected:
    // The members exist before this body runs, and the destructor's body runs before they go. So
    // the sink is in place for the whole test, but a Shell still alive at the end closes without
    // being recorded.
    SettingsTest() { set_log_sinks({ log }); }
    ~SettingsTest() override { set_log_sinks({}); }

    // The store has to be managed before the first load. Call `end()` before a second `start()`:
    // otherwise the new Shell is built while the old one still lives, and the old one's last write
    // comes late.
    void start(SettingsStore::Access access = SettingsStore::Access::Owner)
    {
        shell = std::make_unique<Shell>();
        shell->manage(fake_settings_store(disk, access));
    }
    // This is the orderly end at which a delayed write is carried out. Look at the disk only
    // afterwards; before it, the 100 ms may not be over.
    void end() { shell.reset(); }

    // Throws, and so fails the test, if nothing was ever stored.
    Json file() const { return parse_json<Json>(disk->text.value()).value(); }

    // Declared first and so destroyed last: the Shell may still need the user's folders and key
    // protection while it closes.
    FakeUserFolders user;
    // Shared with the store, so a test can read and replace the text while no Shell exists.
    std::shared_ptr<FakeDisk> disk = std::make_shared<FakeDisk>();
    std::shared_ptr<LogLines> log = std::make_shared<LogLines>();
    std::unique_ptr<Shell> shell;
};

}

// Every case is a file with a single member, so an error can come only from that member's rule.
TEST(Settings, ReadEachMemberByItsOwnRule)
{
    struct Case {
        char const *key, *stored, *read; // what is written again, or the error
    };
    // Numbers for `log_level` run from 1, trace, to 5, error, so 6 is refused. 65536 is one more
    // than 16 bits hold, and 300.0 is refused because it is written as a floating point number,
    // though its value is whole. Structs may also come as arrays: a provider with three elements
    // gets defaults for the other four, while with two it lacks `base_url`, which has none.
    Case const cases[] = {
        { "log_level", "\"WARN\"", "\"warn\"" },
        { "log_level", "1", "\"trace\"" },
        { "log_level", "5", "\"error\"" },
        { "log_level", "6", "invalid value: integer `6`, expected 1-5" },
        { "log_level", "-1", "invalid type: integer `-1`, expected a string or integer representing log level" },
        { "log_level", "{\"info\":null}", "invalid type: map, expected a string or integer representing log level" },
        { "log_level", "\"Verbose\"",
            "unknown variant `Verbose`, expected one of `trace`, `debug`, `info`, `warn`, `error`" },
        { "transcribe_gpu_device", "2.5", "null" },
        { "transcribe_gpu_device", "\"1\"", "\"1\"" },
        { "transcribe_gpu_device", "true", "transcribe GPU device must be a string, integer, or null" },
        { "overlay_position", "\"none\"", "\"bottom\"" },
        { "overlay_position", "\"None\"", "unknown variant `None`, expected one of `top`, `bottom`, `none`" },
        { "chinese_script", "\"traditional\"", "\"traditional_tw\"" },
        { "chinese_script", "{\"traditional_hk\":null}", "\"traditional_hk\"" },
        { "keyboard_implementation", "\"shell_global_shortcuts\"", "\"shell_global_shortcuts\"" },
        { "vad_backend", "\"earshot\"", "\"earshot\"" },
        { "history_limit", "-1", "invalid value: integer `-1`, expected usize" },
        { "hold_threshold_ms", "300.0", "invalid type: floating point `300.0`, expected u64" },
        { "selected_channel", "65536", "invalid value: integer `65536`, expected u16" },
        { "custom_filler_words", "[]", "[]" },
        { "bindings", "{}", "{}" },
        { "bindings", R"({"a":["a","","","",""]})",
            R"({"a":{"id":"a","name":"","description":"","default_binding":"","current_binding":""}})" },
        { "bindings", R"({"a":{"id":"a"}})", "missing field `name`" },
        { "post_process_providers", R"([["a","A","http://a"]])",
            R"([{"id":"a","label":"A","base_url":"http://a","allow_base_url_edit":false,"models_endpoint":null,)"
            R"("supports_structured_output":false,"api_format":"openai"}])" },
        { "post_process_providers", R"([["a","A"]])",
            "invalid length 2, expected struct PostProcessProvider with 7 elements" },
        { "post_process_prompts", R"([["a","A"]])", "invalid length 2, expected struct LLMPrompt with 3 elements" },
        { "post_process_prompts", "[]", "[]" },
        { "post_process_api_keys", R"({"a":"clear"})", R"({"a":"clear"})" },
    };
    for (auto const& c : cases) {
        // Doubled braces are fmt's way to write one. `history_limit` with `-1` becomes
        // {"history_limit":-1}.
        auto const stored = parse_json<Json>(fmt::format(R"({{"{}":{}}})", c.key, c.stored)).value();
        auto const settings = read_json<AppSettings>(stored);
        // A good value goes through the struct and back to text, so the case compares the spelling
        // that is written, not the one that was read: "WARN" comes back as "warn".
        auto const written
            = settings ? json_text(parse_json<Json>(json_text(*settings)).value()[c.key]) : settings.error().message;
        EXPECT_EQ(written, c.read) << c.key << ' ' << c.stored;
    }
}

TEST(Settings, FillInWhatAFileLacks)
{
    auto const defaults = get_default_settings();
    // Pins the length of the built-in prompt, so an edit that changes it has to be made here too.
    EXPECT_EQ(defaults.post_process_prompts.at(0).prompt.size(), 934U);
    // 5 seconds at 16000 samples a second.
    EXPECT_EQ(defaults.language_detection_window_samples(), 80000U);
    auto read = read_json<AppSettings>(Json::Object {}).value();
    EXPECT_TRUE(read.bindings.empty()); // The loader adds them and says so.
    EXPECT_EQ(read.chinese_script, ChineseScript::AsTranscribed);
    // These two members may differ between an empty file and a first start, so they are evened
    // out. All others must agree, which also catches a new member whose default differs between
    // the two.
    read.bindings = defaults.bindings;
    read.chinese_script = defaults.chinese_script;
    EXPECT_EQ(read, defaults);
}

// Three kinds of private text are planted, in a key, a word list and a prompt, each containing
// "secret" in some spelling so that one pattern finds them all.
TEST(Settings, ShowNoSecretInALog)
{
    auto settings = get_default_settings();
    settings.post_process_api_keys["openai"].enter("sk-secret");
    settings.custom_words = { "Secretname" };
    settings.post_process_prompts[0].prompt = "a secret prompt";
    auto const text = log_text(settings);
    EXPECT_THAT(text, HasSubstr("HoldOrToggle"));
    // A key that isn't set shows as empty, so the log still tells whether there is one.
    EXPECT_THAT(text, HasSubstr(R"("groq": "")"));
    EXPECT_THAT(text, HasSubstr(R"("openai": "[REDACTED]")"));
    EXPECT_THAT(text, Not(testing::ContainsRegex("[Ss]ecret")));
}

TEST(Settings, MigrateFromOlderVersions)
{
    using Languages = std::vector<std::string>;
    // A file of today with changes: null takes a member away. What comes out of it is compared member by member.
    struct Case {
        char const* name;
        char const* changes;
        // Handed in rather than asked of the system, so the results don't depend on the machine.
        Languages system_languages;
        char const* expected; // empty: nothing changed
    };
    // In the case with three guesses, the chosen "fr" comes first, then "de" from "de-AT". Of the
    // system's languages "fr-FR" is a duplicate, "xx" is unknown and "it" is the third guess, so
    // "es" is left out; English is added at the end. For traditional script the first system
    // language that decides wins: "zh-CN" says nothing, and "zh-HK" stands before "zh-TW".
    Case const cases[] = {
        { "up to date", "{}", {}, "" },
        { "from a later version", R"({"settings_schema_version":5})", {}, "" },
        { "a model was chosen before the onboarding existed", R"({"onboarding_completed":null,"selected_model":"m"})",
            {}, R"({"onboarding_completed":true,"spoken_languages":["en"]})" },
        { "no model was", R"({"onboarding_completed":null})", {}, R"({"onboarding_completed":false})" },
        { "news unseen", R"({"whats_new_last_seen_version":null})", {}, R"({"whats_new_last_seen_version":""})" },
        { "push to talk", R"({"shortcut_activation":null,"push_to_talk":true})", {},
            R"({"shortcut_activation":"push_to_talk"})" },
        { "toggle", R"({"shortcut_activation":null,"push_to_talk":false})", {}, R"({"shortcut_activation":"toggle"})" },
        { "neither", R"({"shortcut_activation":null,"push_to_talk":"x"})", {}, "" },
        { "spoken languages: three guesses and English",
            R"({"onboarding_completed":true,"app_language":"de-AT","selected_language":"fr"})",
            { "fr-FR", "xx", "it", "es" }, R"({"spoken_languages":["fr","de","it","en"]})" },
        { "spoken languages: Chinese writing", R"({"onboarding_completed":true,"chinese_script":"simplified"})", {},
            R"({"spoken_languages":["zh","en"]})" },
        { "script in the language", R"({"chinese_script":null,"selected_language":"zh-Hans"})", {},
            R"({"chinese_script":"simplified","selected_language":"zh"})" },
        { "no script", R"({"chinese_script":null,"selected_language":"zh"})", { "zh-TW" },
            R"({"chinese_script":"as_transcribed","selected_language":"zh"})" },
        { "traditional, Cantonese", R"({"chinese_script":"traditional","spoken_languages":["yue"]})", {},
            R"({"chinese_script":"traditional_hk"})" },
        { "traditional, by the system", R"({"chinese_script":"traditional"})", { "zh-CN", "zh-HK", "zh-TW" },
            R"({"chinese_script":"traditional_hk"})" },
        { "traditional, nobody knows", R"({"chinese_script":"traditional"})", { "zh-CN" },
            R"({"chinese_script":"traditional_tw"})" },
        { "version 2 keeps the device", R"({"settings_schema_version":2,"transcribe_gpu_device":"a"})", {},
            R"({"settings_schema_version":3,"transcribe_gpu_device":"a"})" },
        { "version 1 drops it", R"({"settings_schema_version":1,"transcribe_gpu_device":"a"})", {},
            R"({"settings_schema_version":3,"transcribe_gpu_device":null})" },
        { "version 0 with a device",
            R"({"settings_schema_version":null,"transcribe_gpu_device":2,"transcribe_accelerator":"cpu"})", {},
            R"({"settings_schema_version":3,"transcribe_accelerator":"auto"})" },
        { "version 0 with the first device",
            R"({"settings_schema_version":null,"transcribe_gpu_device":0,"transcribe_accelerator":"cpu"})", {},
            R"({"settings_schema_version":3,"transcribe_accelerator":"cpu"})" },
        { "a GPU that isn't chosen", R"({"transcribe_accelerator":"gpu"})", {},
            R"({"transcribe_accelerator":"auto"})" },
        { "no overlay", R"({"overlay_style":null,"overlay_position":"none"})", {}, R"({"overlay_style":"none"})" },
        { "an overlay", R"({"overlay_style":null})", {}, R"({"overlay_style":"live"})" },
    };
    auto defaults = get_default_settings();
    defaults.app_language = "xx"; // The table says all languages itself.
    // A first start may compute another script, and a script such as simplified would add "zh" to
    // the guessed languages.
    defaults.chinese_script = ChineseScript::AsTranscribed;
    for (auto const& c : cases) {
        auto stored = defaults.to_json_value();
        auto const changes = parse_json<Json>(c.changes).value();
        // Null erases, so a case can make a member missing but can't store a null.
        for (auto const& [key, value] : *changes.object())
            value.is_null() ? void(stored.erase(key)) : stored.set(key, value);
        // Reading fills gaps with defaults, which hides what was missing. The migration therefore
        // gets `stored` as well, and finds there old members such as `push_to_talk` that the
        // struct doesn't have.
        auto settings = read_json<AppSettings>(stored).value();
        // The result must be true exactly when something was changed. With an empty `expected`
        // this is the whole check, as the loop below then has no members to compare.
        EXPECT_EQ(apply_settings_migrations(settings, stored, c.system_languages), *c.expected != 0) << c.name;
        auto const migrated = settings.to_json_value();
        auto const expected = parse_json<Json>(*c.expected ? c.expected : "{}").value();
        for (auto const& [key, value] : *expected.object())
            EXPECT_EQ(json_text(migrated[key]), json_text(value)) << c.name << ": " << key;
    }
}

TEST_F(SettingsTest, FirstStartStoresTheDefaults)
{
    start(SettingsStore::Access::Guest);
    load_settings(*shell);
    end();
    EXPECT_EQ(disk->writes, 0) << "a run from a script must not choose the language for good";

    start();
    EXPECT_EQ(load_settings(*shell), get_default_settings());
    end();
    auto const stored = file();
    auto const& members = *stored["settings"].object();
    // Members are written in order of name, not of declaration: the struct itself begins with
    // `settings_schema_version`.
    EXPECT_EQ(members.front().key, "airpods_mode");
    EXPECT_EQ(members.back().key, "word_correction_threshold");

    start();
    load_settings(*shell);
    end();
    // Still the one write of the second start: the third found nothing to put right and left the
    // file alone.
    EXPECT_EQ(disk->writes, 1);
    EXPECT_THAT(log->lines, ElementsAre());
}

TEST_F(SettingsTest, DamageCostsOneMemberAndNothingForGood)
{
    // One member has the wrong type, the provider comes as an array, and the key is in clear text.
    // The bindings and the built-in providers are missing.
    disk->text = R"({"settings":{"history_limit":"sk-misplaced","theme":"dark","custom_words":["Ada"],)"
                 R"("post_process_providers":[["custom","Mine","http://a",true,null,true,"anthropic"]],)"
                 R"("post_process_api_keys":{"openai":"sk-clear"}}})";
    start();
    auto const settings = load_settings(*shell);
    EXPECT_EQ(settings.history_limit, 5U);
    EXPECT_EQ(settings.theme, Theme::Dark);
    EXPECT_THAT(settings.custom_words, ElementsAre("Ada"));
    EXPECT_EQ(settings.post_process_api_keys.at("openai").text(), "sk-clear");
    EXPECT_EQ(settings.bindings.size(), 4U);
    // The user's own provider stays as it is; the built-in ones are new.
    ASSERT_EQ(settings.post_process_providers.size(), 8U);
    EXPECT_EQ(settings.post_process_providers[0].label, "Mine");
    EXPECT_EQ(settings.post_process_providers[0].api_format, PostProcessApiFormat::Anthropic);
    // The file says true here. Loading sets this member back, while the label and the format keep
    // the user's values.
    EXPECT_FALSE(settings.post_process_providers[0].supports_structured_output);
    end();

    // The message names the type found but not the text, so a key pasted into the wrong member
    // doesn't reach the log.
    EXPECT_THAT(log->lines,
        ElementsAre("Failed to parse stored settings (invalid type: string, expected usize); salvaging valid fields",
            "Dropping invalid settings field 'history_limit', keeping its default"));
    ASSERT_EQ(disk->saved.size(), 1U);
    EXPECT_EQ(disk->saved[0].first, "before-repair");
    // The dropped value survives in the copy, so the repair loses nothing for good.
    EXPECT_THAT(disk->saved[0].second, HasSubstr("sk-misplaced"));
    for (auto const& text : { disk->saved[0].second, *disk->text })
        EXPECT_THAT(text, Not(HasSubstr("sk-clear")));

    // The copy can be put back: it still holds the key.
    disk->text = disk->saved[0].second;
    start();
    EXPECT_EQ(load_settings(*shell).post_process_api_keys.at("openai").text(), "sk-clear");
}

TEST_F(SettingsTest, KeepAKeyThatCannotBeReadHere)
{
    auto settings = get_default_settings();
    settings.post_process_api_keys["openai"].enter("sk-theirs");
    // Protects the key for the first user, so it has to happen before `another_user` takes over.
    auto const theirs = settings.to_json_value();
    disk->text = json_text(Json { Json::Object { { "settings", theirs } } });
    // From here on the process counts as a different user, to whom the stored key is unreadable.
    FakeUserFolders const another_user;

    start();
    EXPECT_EQ(load_settings(*shell).post_process_api_keys.at("openai").text(), "");
    // `start_hidden` makes this a real change that rewrites the file; otherwise the key might
    // survive merely because nothing was written.
    update_settings(*shell, [](AppSettings& changed) {
        changed.start_hidden = true;
        changed.post_process_api_keys["openai"].enter(""); // what the page shows
    });
    end();
    EXPECT_EQ(file()["settings"]["post_process_api_keys"]["openai"], theirs["post_process_api_keys"]["openai"]);

    start();
    // Text that isn't empty does replace the unreadable key, and is protected for the current
    // user.
    update_settings(*shell, [](AppSettings& changed) { changed.post_process_api_keys["openai"].enter("sk-mine"); });
    end();
    EXPECT_EQ(unprotect(*file()["settings"]["post_process_api_keys"]["openai"].text()), "sk-mine");
}

TEST_F(SettingsTest, NoChangeIsLostBetweenThreads)
{
    start();
    {
        // The block ends by destroying the vector, and each jthread joins then. Without it the
        // load below could run while changes are still under way.
        std::vector<std::jthread> threads;
        // `id` is made for each thread and held by value, because `i` goes on changing while the
        // threads run.
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, id = fmt::format("{}", i)] {
                for (int count = 1; count <= 50; ++count) {
                    auto const stored = update_settings(*shell, [&](AppSettings& changed) {
                        changed.post_process_models[id] += 'x';
                        ++changed.history_limit;
                    });
                    // Only this thread adds to its entry, so the returned settings must show
                    // exactly `count` letters. A change overwritten by another thread would leave
                    // it shorter.
                    EXPECT_EQ(stored.post_process_models.at(id).size(), count);
                }
            });
    }
    auto const settings = load_settings(*shell);
    // All threads raise this one number: 5 and 8 times 50 make 405.
    EXPECT_EQ(settings.history_limit, 5U + 8 * 50);
    end();
    EXPECT_EQ(read_json<AppSettings>(file()["settings"]), settings);
}

TEST_F(SettingsTest, ARefusedChangeStoresNothing)
{
    start();
    auto const before = load_settings(*shell);
    EXPECT_THROW(update_settings(*shell,
                     [&](AppSettings& changed) {
                         // Set before the throw, to show that a half-finished change is dropped as
                         // a whole.
                         changed.start_hidden = true;
                         load_settings(*shell);
                     }),
        std::logic_error);
    // Also shows that loading works again after the exception, outside the change.
    EXPECT_EQ(load_settings(*shell), before);

    // What no load may return doesn't come out of a change either.
    auto const changed = update_settings(*shell, [](AppSettings& settings) {
        // A finished onboarding without spoken languages is a state that loading repairs by
        // guessing them, and the returned settings must already have the guess.
        settings.onboarding_completed = true;
        settings.spoken_languages.clear();
    });
    EXPECT_FALSE(changed.spoken_languages.empty());
}

TEST(SettingsDeathTest, AFileThatCannotBeReadIsLeftAlone)
{
    // In this style the child runs the test again from its beginning instead of going on from a
    // fork, which is more reliable when threads exist. The lines before the exit check therefore
    // run in the child too.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    FakeUserFolders const user;
    // A directory with the file's name exists but can't be read as a file, whatever rights the
    // user has. A missing file would count as a first start instead.
    std::filesystem::create_directories(*data_folder() / "settings_store.json");
    EXPECT_EXIT(
        {
            Shell shell;
            load_settings(shell);
        },
        testing::ExitedWithCode(101), "Failed to initialize store: reading .*settings_store.json: Is a directory");
}
