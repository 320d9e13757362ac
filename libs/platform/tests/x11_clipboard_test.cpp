#include "libs/platform/linux/paste_watch.h"
#include "libs/platform/linux/x11_selection.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {

    TEST(X11Clipboard, ReadsEachThingOnce)
    {
        using Names = std::vector<std::string>;
        struct Case {
            char const* name;
            Names offered, chosen;
        };
        Case const cases[] = {
            { "text", { "TIMESTAMP", "TARGETS", "TEXT", "STRING", "text/plain;charset=utf-8", "UTF8_STRING" },
                { "UTF8_STRING" } },
            { "old text, and never an order to cut it", { "DELETE", "COMPOUND_TEXT", "STRING", "INSERT_SELECTION" },
                { "STRING" } },
            { "formatted text", { "text/html", "UTF8_STRING", "text/plain" }, { "text/html", "UTF8_STRING" } },
            { "a picture", { "image/jpeg", "image/x-icon", "image/bmp", "image/png", "image/tiff", "image/svg+xml" },
                { "image/png", "image/svg+xml" } },
            { "a photo", { "image/jpeg", "text/uri-list" }, { "image/jpeg", "text/uri-list" } },
            { "text of another kind", { "text/plain;charset=utf-16" }, { "text/plain;charset=utf-16" } },
        };
        for (auto const& c : cases)
            EXPECT_EQ(choose_formats(c.offered), c.chosen) << c.name;
    }

    TEST(PasteWatch, TellsPastesFromCollecting)
    {
        constexpr std::uint32_t editor = 1, collector = 2;
        Clock::time_point const now { std::chrono::seconds { 1 } };

        PasteWatch watch;
        watch.note_read(collector, now);
        watch.expect_paste(editor);
        watch.note_read(collector, now);
        EXPECT_FALSE(watch.last_read());
        watch.note_read(editor, now);
        EXPECT_EQ(watch.last_read(), now);

        PasteWatch into_collector; // The user may paste into the window of the collector itself.
        into_collector.note_read(collector, now);
        into_collector.expect_paste(collector);
        EXPECT_FALSE(into_collector.last_read());
        into_collector.note_read(collector, now);
        EXPECT_EQ(into_collector.last_read(), now);

        constexpr std::uint32_t second_connection = 3;
        PasteWatch secret;
        EXPECT_FALSE(secret.may_read(collector, editor));
        EXPECT_TRUE(secret.may_read(editor, editor));
        secret.note_read(editor, now);
        EXPECT_TRUE(secret.may_read(editor, editor)) << "in pieces";
        secret.expect_paste(editor);
        EXPECT_FALSE(secret.may_read(collector, editor));
        EXPECT_TRUE(secret.may_read(editor, editor));
        EXPECT_TRUE(secret.may_read(second_connection, editor));
        secret.note_question(collector, now);
        EXPECT_FALSE(secret.first_question());
        secret.note_question(editor, now);
        EXPECT_EQ(secret.first_question(), now);
    }

}
}
