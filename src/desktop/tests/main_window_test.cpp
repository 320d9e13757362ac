#include "src/desktop/main_window.h"

#include "libs/platform/fake/keys.h"
#include "libs/platform/fake/store_file.h"
#include "libs/shell/fake/desktop.h"
#include "libs/shell/shell.h"
#include "src/shortcut/shortcut_keeper.h"
#include "src/start/cli.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

TEST(MainWindow, ShowsAtStart)
{
    struct Case {
        bool start_hidden_flag, no_tray, start_hidden, show_tray_icon, microphone_is_denied, shows;
    };
    Case const cases[] = {
        { false, false, false, true, false, true },
        { true, true, false, true, false, false },
        { false, false, true, true, false, false },
        { false, true, true, true, false, true }, // Without an icon nothing would be left to open it with.
        { false, false, true, false, false, true },
        { true, false, true, true, true, true },
    };
    for (auto const& c : cases) {
        AppSettings settings;
        settings.start_hidden = c.start_hidden;
        settings.show_tray_icon = c.show_tray_icon;
        CliArgs const args { .start_hidden = c.start_hidden_flag, .no_tray = c.no_tray };
        EXPECT_EQ(main_window_shows_at_start(args, settings, c.microphone_is_denied), c.shows) << &c - cases;
    }
}

TEST(MainWindow, EndsTheProgramOnlyForWhoWantsNoIcon)
{
    struct Case {
        std::string_view label;
        bool no_tray, show_tray_icon, ends;
    };
    Case const cases[] = {
        { "main", false, true, false },
        { "main", false, false, true },
        { "main", true, true, true },
        { "recording_overlay", true, false, false },
    };
    for (auto const& c : cases) {
        Shell shell;
        shell.manage(fake_settings_store());
        shell.manage(std::make_shared<CliArgs>(CliArgs { .no_tray = c.no_tray }));
        auto const windows = std::make_shared<FakeWindows>();
        shell.manage<Windows>(windows);
        windows->show(c.label);
        update_settings(shell, [&](AppSettings& settings) { settings.show_tray_icon = c.show_tray_icon; });
        auto const code = shell.run([&] {
            handle_close_request(shell, c.label);
            shell.post_to_main([&] { shell.request_exit(7); });
        });
        EXPECT_EQ(code, c.ends ? 0 : 7) << &c - cases;
        EXPECT_EQ(windows->visible.empty(), !c.ends) << &c - cases;
    }
}

TEST(MainWindow, GivesTheShortcutsBackWhenItCloses)
{
    auto const keys = std::make_shared<FakeKeys>();
    Shell shell;
    shell.manage(fake_settings_store());
    shell.manage(std::make_shared<OpenKeyboard>([&] { return keys->open(); }));
    auto const shortcuts = std::make_shared<ShortcutKeeper>(shell);
    shell.manage(shortcuts);
    ASSERT_TRUE(shortcuts->start([](auto&&...) {}));
    shortcuts->suspend_all_shortcuts();
    EXPECT_TRUE(keys->hotkeys().empty());
    handle_close_request(shell, "recording_overlay");
    EXPECT_TRUE(keys->hotkeys().empty());
    handle_close_request(shell, "main");
    EXPECT_FALSE(keys->hotkeys().empty());
}

}
