#include "src/desktop/tray.h"

#include "libs/platform/fake/store_file.h"
#include "libs/shell/fake/desktop.h"
#include "src/desktop/tray_labels.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

TEST(Tray, ShowsActivityAndErrors)
{
    Shell shell;
    auto const icon = std::make_shared<FakeTrayIcon>();
    auto const windows = std::make_shared<FakeWindows>();
    shell.manage<TrayIcon>(icon);
    shell.manage<Windows>(windows);
    shell.manage(std::make_shared<NoticeStore>());
    shell.manage(std::make_shared<TrayState>([](TrayActivity, std::optional<NoticeCode> error) {
        return TrayIcon::Menu { { .id = error ? "notice" : "quit" } };
    }));

    // Waits for that picture. The newest state is what is shown last, whoever asked first.
    auto const expect = [&](std::string const& picture, auto change) {
        icon->on_show = [&] {
            if (icon->shown.back().picture.filename() == picture)
                shell.request_exit(0);
        };
        auto const too_late = shell.after(std::chrono::seconds { 20 }, [&] { shell.request_exit(1); });
        EXPECT_EQ(shell.run(change), 0) << picture;
    };
    expect("tray_idle_dark.png", [&] { request_tray_sync(shell); });
    expect("tray_idle.png", [&] {
        windows->is_dark = true;
        raise_notice(shell, { NoticeCode::PasteFailed, NoticeLevel::Warning, NoticeSource::Dictation, {} });
    });
    expect("tray_idle_warning.png", [&] {
        raise_notice(shell, { NoticeCode::NoMicrophone, NoticeLevel::Error, NoticeSource::Model, {} });
    });
    EXPECT_EQ(icon->shown.back().menu[0].id, "notice");
    expect("tray_recording.png", [&] {
        set_tray_state(shell, TrayActivity::Transcribing);
        set_tray_state(shell, TrayActivity::Recording);
    });
    for (std::size_t i = 1; i < icon->shown.size(); ++i)
        EXPECT_NE(icon->shown[i], icon->shown[i - 1]) << "what changes nothing isn't shown";
}

TEST(TrayLabels, FindTheNearestLanguage)
{
    constexpr std::string_view languages[] = { "de", "en", "pt", "zh", "zh-TW" };
    struct Case {
        char const *locale, *language;
    };
    for (auto const& c : {
             Case { "de-AT", "de" },
             Case { "pt-BR", "pt" },
             Case { "EN_us", "en" },
             Case { "zh-Hans-HK", "zh" },
             Case { "zh-HK", "zh-TW" },
             Case { "zh_hant_tw", "zh-TW" },
             Case { "ZH_TW", "zh-TW" },
             Case { "yue", "zh-TW" },
             Case { "yue-Hans", "zh" },
             Case { "fil", "en" },
             Case { "", "en" },
         })
        EXPECT_EQ(tray_language(c.locale, languages), c.language) << c.locale;
    EXPECT_EQ(tray_label("en-GB").quit, "Quit");
}

}
