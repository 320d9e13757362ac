#include "src/commands/page_services.h"

#include "libs/platform/fake/user_folders.h"
#include "libs/platform/opener.h"
#include "libs/shell/fake/desktop.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

struct FakeOpener : Opener {
    Result<> open_folder(std::filesystem::path const&) override { return {}; }
    Result<> open_address(std::string const&) override { return {}; }
};

TEST(PageServices, AnswerOnlyWhatTheWindowMayCall)
{
    struct Case {
        char const *window, *call, *arguments, *reply;
    };
    Case const cases[] = {
        { "main", "autostart|is_enabled", "{}", "false" },
        { "recording_overlay", "autostart|is_enabled", "{}", "Command autostart|is_enabled not allowed by ACL" },
        { "recording_overlay", "asset|address", R"({"path":"a.wav"})", "Command asset|address not allowed by ACL" },
        { "recording_overlay", "window|is_visible", "{}", "true" },
        { "main", "window|is_visible", "{}", "false" },
        { "main", "window|hide", "{}", "Command window|hide not allowed by ACL" },
        { "main", "window|", "{}", "Command window| not allowed by ACL" },
        { "main", "window|is_visible is_resizable", "{}", "Command window|is_visible is_resizable not allowed by ACL" },
        { "elsewhere", "app|version", "{}", "Command app|version not allowed by ACL" },
        { "recording_overlay", "is_laptop", "{}", "false" },
        { "main", "tray|get_by_id", R"({"id":"main"})", R"("main")" },
        { "main", "opener|open_url", R"({"url":"https://example.org"})", "null" },
        { "main", "opener|open_url", R"({"url":"HTTPS://example.org"})", "null" },
        { "main", "opener|open_url", R"({"url":"file:///bin/sh"})", "Not allowed to open this address" },
    };
    FakeUserFolders const user;
    Shell shell;
    auto const windows = std::make_shared<FakeWindows>();
    windows->show("recording_overlay");
    shell.manage<Windows>(windows);
    shell.manage<Opener>(std::make_shared<FakeOpener>());
    auto const icon = std::make_shared<FakeTrayIcon>();
    icon->set_visible(true);
    shell.manage<TrayIcon>(icon);
    PageServices const services { shell };
    for (auto const& c : cases) {
        std::string reply;
        shell.run([&] {
            auto const on_reply = [&](CommandReply const& result) {
                reply = result ? *result : result.error();
                shell.request_exit(0);
            };
            services.invoke({ .command = c.call, .arguments = c.arguments, .reply = on_reply, .window = c.window });
        });
        EXPECT_EQ(reply, c.reply) << c.window << " " << c.call;
    }
}

}
