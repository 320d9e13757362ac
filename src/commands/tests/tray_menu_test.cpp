#include "src/commands/tray_menu.h"

#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/text_field.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/shell/fake/desktop.h"
#include "src/history/history_manager.h"

#include <gmock/gmock.h>

using namespace sorvek;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// As a user sees it: "(*)" the chosen one of several, "[…]" what can't be chosen, ">" what opens a further menu.
std::string as_text(TrayIcon::Menu const& menu, std::string const& indent = "")
{
    using Kind = TrayIcon::Entry::Kind;
    std::string text;
    for (auto const& entry : menu) {
        auto line = entry.kind == Kind::Line ? "---" : entry.text;
        if (entry.kind == Kind::Choice)
            line.insert(0, entry.is_checked ? "(*) " : "( ) ");
        if (entry.kind == Kind::Submenu)
            line += " >";
        text += indent + (entry.is_enabled ? line : "[" + line + "]") + "\n" + as_text(entry.entries, indent + "  ");
    }
    return text;
}

std::vector<TrayChoice> const models { { "small", "Small" }, { "whisper_big", "Whisper" } };

TEST(TrayMenu, OffersWhatCanBeDone)
{
    struct Case {
        TrayView view;
        char const* menu;
    };
    Case const cases[] = {
        { { .is_busy = true }, R"([Sorvek v1.0.0]
---
Cancel
---
Copy Last Transcript
---
Settings...
---
Quit
)" },
        { { .error = NoticeCode::NoMicrophone,
              .selected_model = "small",
              .models = models,
              .is_model_loaded = true,
              .languages = TrayLanguages { .current = "de",
                  .primary = { { "en", "English" }, { "de", "German" } },
                  .others = { { "fr", "French" } },
                  .has_auto = true } },
            R"([Sorvek v1.0.0]
---
No Microphone Found
---
Copy Last Transcript
---
Small >
  (*) Small
  ( ) Whisper
Language (German) >
  ( ) Auto
  ---
  ( ) English
  (*) German
  ---
  Other Languages >
    ( ) French
Unload Model
---
Settings...
---
Quit
)" },
        { { .selected_model = "gone",
              .models = models,
              .is_model_loading = true,
              .is_model_loaded = true,
              .languages = TrayLanguages { .others = { { "fr", "French" } } } },
            R"([Sorvek v1.0.0]
---
Copy Last Transcript
---
[Model >]
  ( ) Small
  ( ) Whisper
Language (Auto) >
  [(*) Auto]
  ---
  Other Languages >
    ( ) French
[Unload Model]
---
Settings...
---
Quit
)" },
    };
    for (auto const& c : cases)
        EXPECT_EQ(as_text(tray_menu(c.view)), c.menu);
}

TEST(TrayMenu, OffersTheLanguagesOfTheModel)
{
    namespace status = language_status;
    struct Case {
        LanguageStatus status;
        std::vector<std::string> spoken, supported;
        char const* languages; // current: primary / others, auto
    };
    Case const cases[] = {
        { status::Auto {}, { "en-US", "xx", "de" }, { "fr", "de", "en", "es" }, "auto: en de / fr es, auto" },
        { status::Selected { "FR" }, { "de", "fr" }, { "de", "fr" }, "fr: de fr /, auto" },
        { status::DetectorMissing { "de" }, { "de", "fr" }, { "de", "fr", "pt-BR", "pt" }, "de: de fr / pt" },
        { status::AutoUnavailable { "en", auto_unavailable::OneLanguage {} }, {}, { "en" }, "none" },
        { status::Selected { "en" }, {}, { "en" }, "en: en /, auto" },
    };
    for (auto const& c : cases) {
        std::string text = "none";
        if (auto const languages = tray_languages(c.status, c.spoken, c.supported)) {
            text = languages->current + ":";
            for (auto const& language : languages->primary)
                text += " " + language.id;
            text += " /";
            for (auto const& language : languages->others)
                text += " " + language.id;
            text += languages->has_auto ? ", auto" : "";
        }
        EXPECT_EQ(text, c.languages);
    }
}

// "model_select:" and the like reach their commands, which have tests of their own.
TEST(TrayMenu, CopiesTheLastDictation)
{
    HistoryEntry dictated;
    dictated.timestamp = 5;
    dictated.transcription_text = "heard";
    auto const with = [&](auto change) {
        auto entry = dictated;
        change(entry);
        return entry;
    };
    struct Case {
        std::vector<HistoryEntry> history; // oldest first
        std::vector<std::string> steps;    // of the clipboard
    };
    Case const cases[] = {
        { {}, {} },
        { { with([](auto& entry) { entry.source_name = "a.mp3"; }) }, {} },
        { { dictated, with([](auto& entry) { entry.transcription_text = "the same second"; }),
              with([](auto& entry) { entry.transcription_text = ""; }) },
            { "write the same second" } },
        { { with([](auto& entry) { entry.post_processed_text = "rewritten"; }) }, { "write rewritten" } },
        { { dictated, with([](auto& entry) { entry.post_processed_text = " \n"; }) }, {} },
    };
    for (auto const& c : cases) {
        FakeUserFolders const user;
        auto const field = std::make_shared<FakeTextField>();
        {
            Shell shell; // Its end waits for the copy.
            shell.manage(fake_settings_store());
            auto const history = HistoryManager::create(shell).value();
            for (auto const& entry : c.history)
                ASSERT_TRUE(history->save_history_entry(entry));
            shell.manage(history);
            shell.manage<Clipboard>(std::make_shared<FakeClipboard>(field));
            handle_tray_menu_event(shell, "copy_last_transcript");
        }
        EXPECT_EQ(field->steps, c.steps);
    }
}

}
