#include "libs/base/file.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "src/history/history_export.h"
#include "src/history/history_stats.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace sorvek {
namespace {
    using testing::ElementsAre;

    HistoryEntry said(std::string text, std::int64_t timestamp = 0)
    {
        HistoryEntry entry;
        entry.transcription_text = std::move(text);
        entry.timestamp = timestamp;
        return entry;
    }

    class SearchedHistory : public testing::Test {
    protected:
        SearchedHistory()
        {
            shell.manage(fake_settings_store());
            history = HistoryManager::create(shell).value();
        }
        ~SearchedHistory() override { set_time_zone("UTC0"); }

        static void set_time_zone(char const* name)
        {
            setenv("TZ", name, 1);
            tzset();
        }
        void add(HistoryEntry const& entry) { ASSERT_TRUE(history->save_history_entry(entry)); }
        // "3 1 …" where more follow.
        std::string page(HistoryFilter const& filter, std::optional<std::int64_t> cursor = {},
            std::optional<std::uint64_t> limit = {})
        {
            std::string ids;
            auto const done = history->work_on([&](Database& database) {
                auto const found = query_history_page(database, filter, cursor, limit);
                for (auto const& entry : found.entries)
                    ids += fmt::format("{}{}", ids.empty() ? "" : " ", entry.id);
                ids += found.has_more ? " …" : "";
            });
            EXPECT_TRUE(done) << done.error().message;
            return ids;
        }

        FakeUserFolders user;
        Shell shell;
        std::shared_ptr<HistoryManager> history;
    };

    TEST_F(SearchedHistory, FindsAllWordsAnywhere)
    {
        auto meeting = said("the meeting is at 100% capacity");
        meeting.post_processed_text = "Notes: full";
        meeting.app_name = "Text_Editor";
        add(meeting);
        auto file = said("Ärger mit der Straße. 会议记录");
        file.source_name = "Interview.MP3";
        file.saved = true;
        add(file);
        add(said("only a meeting"));
        for (auto const& [query, ids] : std::initializer_list<std::pair<char const*, char const*>> {
                 { "", "3 2 1" }, { "  \u3000 ", "3 2 1" }, { "  Meeting \u00A0 NOTES ", "1" }, { "eetin", "3 1" },
                 { "%", "1" }, { "_", "1" }, { "*", "" }, { "ärger", "2" }, { "ÄRGER interview", "2" }, { "议", "2" },
                 { "recording", "" }, // the title
             })
            EXPECT_EQ(page({ query }), ids) << query;
        EXPECT_EQ(page({ "e", true }), "2");
    }

    TEST_F(SearchedHistory, ComesInPages)
    {
        for (auto const* text : { "a", "b", "a", "a" })
            add(said(text));
        EXPECT_EQ(page({}, {}, 3), "4 3 2 …");
        EXPECT_EQ(page({}, 2, 3), "1");
        EXPECT_EQ(page({}, {}, 4), "4 3 2 1");
        EXPECT_EQ(page({ "a" }, {}, 2), "4 3 …");
        EXPECT_EQ(page({ "a" }, 3, 1), "1");
        EXPECT_EQ(page({ "b" }, {}, 0), " …");
        EXPECT_EQ(page({ "c" }, {}, 0), "");
    }

    TEST_F(SearchedHistory, IsExportedAsOneText)
    {
        set_time_zone("UTC-1");
        auto mail = said("  heard", 1741075200);
        mail.post_processed_text = " first\n text\n";
        mail.app_name = "Mail";
        auto memo = said("second text", 1741106400);
        memo.app_name = "Mail";
        memo.source_name = "memo.m4a";
        memo.saved = true;
        auto unheard = said(" \n", 1741106400);
        unheard.post_processed_text = "never shown";
        for (auto const& entry : { mail, memo, unheard, said("third text", 1741129200) })
            add(entry);

        auto const markdown = user.path() / "Notes.MD";
        EXPECT_EQ(export_history(*history, {}, markdown), 3u);
        EXPECT_EQ(*read_file(markdown),
            "## 2025-03-04\n\n**09:00** (Mail)\nfirst\n text\n\n**17:40** (memo.m4a) ★\nsecond text\n\n\n"
            "## 2025-03-05\n\n**00:00**\nthird text\n\n");
        for (auto const* name : { ".md", "notes.md.bak", "notes" }) {
            EXPECT_EQ(export_history(*history, { "", true }, user.path() / name), 1u);
            EXPECT_EQ(*read_file(user.path() / name), "2025-03-04\n\n17:40 (memo.m4a) ★\nsecond text\n\n") << name;
        }
        EXPECT_EQ(export_history(*history, { "nowhere" }, markdown), 0u);
        EXPECT_EQ(*read_file(markdown), "");
        EXPECT_FALSE(export_history(*history, {}, user.path() / "no folder" / "notes"));
    }

    TEST_F(SearchedHistory, IsExportedWholeHoweverLong)
    {
        Database { history->db_path() }.run(
            "WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 2000) "
            "INSERT INTO transcription_history (file_name, timestamp, title, transcription_text) "
            "SELECT '', n, '', 'text' FROM numbers");
        EXPECT_EQ(export_history(*history, {}, user.path() / "all"), 2000u);
        add(said("one more"));
        EXPECT_EQ(export_history(*history, {}, user.path() / "all"), 2001u);
    }

    TEST_F(SearchedHistory, CountsDictatedWords)
    {
        auto const now = std::time(nullptr);
        auto const today = start_of_day(now);
        add(said("\thello  world\u00A0again ", today));
        add(said("yesterday it was 会议", today - 1));
        add(said("我们明天开会。", today - 1));
        add(said("", today));
        auto file = said("from a file", today);
        file.source_name = "a.mp3";
        add(file);
        auto const stats = count_dictations(*history).value();
        EXPECT_THAT((std::array { stats.dictations, stats.words, stats.words_today }), ElementsAre(3, 10, 3));
    }

    TEST_F(SearchedHistory, BeginsTheDayAtItsFirstInstant)
    {
        struct Case {
            char const *zone, *what;
            std::time_t now, start;
        };
        for (auto const& c : std::initializer_list<Case> {
                 { "Europe/Berlin", "begins at 0:00, though an hour is missing later", 1743332400, 1743289200 },
                 { "America/Santiago", "begins at 1:00", 1725814800, 1725768000 },
                 { "Africa/Cairo", "begins at 1:00", 1714125600, 1714082400 },
                 { "America/Havana", "has 0:00 twice", 1730664000, 1730606400 },
             }) {
            set_time_zone(c.zone);
            EXPECT_EQ(start_of_day(c.now), c.start) << c.zone << " " << c.what;
            EXPECT_EQ(start_of_day(c.start), c.start) << c.zone;
        }
    }
}
}
