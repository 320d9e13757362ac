#include "src/desktop/tray.h"

#include "libs/platform/fake/store_file.h"
#include "libs/shell/fake/desktop.h"
#include "src/desktop/notices.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

// Each step's requests make one redraw, with the picture for the newest state.
TEST(Tray, ShowsActivityAndErrors)
{
    Shell shell;
    auto const icon = std::make_shared<FakeTrayIcon>();
    auto const windows = std::make_shared<FakeWindows>();
    shell.manage<TrayIcon>(icon);
    shell.manage<Windows>(windows);
    shell.manage(std::make_shared<NoticeStore>());
    shell.manage(std::make_shared<TrayState>());

    auto const picture_after = [&](auto change) {
        icon->shown.clear();
        shell.run([&] {
            change();
            shell.post_to_main([&] { shell.request_exit(0); });
        });
        return icon->shown.size() == 1 ? icon->shown[0].picture.filename().string() : "not one redraw";
    };
    EXPECT_EQ(picture_after([&] { request_tray_sync(shell); }), "tray_idle_dark.png");
    EXPECT_EQ(picture_after([&] {
        windows->is_dark = true;
        raise_notice(shell, { NoticeCode::PasteFailed, NoticeLevel::Warning, NoticeSource::Dictation, {} });
    }),
        "tray_idle.png");
    EXPECT_EQ(picture_after([&] {
        raise_notice(shell, { NoticeCode::NoMicrophone, NoticeLevel::Error, NoticeSource::Model, {} });
    }),
        "tray_idle_warning.png");
    EXPECT_EQ(picture_after([&] {
        set_tray_state(shell, TrayActivity::Transcribing);
        set_tray_state(shell, TrayActivity::Recording);
    }),
        "tray_recording.png");
}

}
