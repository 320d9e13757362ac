#include "libs/base/file.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "src/history/history_export.h"
#include "src/history/history_stats.h"
#include "tools/bench/compare.h"

namespace sorvek {

namespace {
    // 100,000 dictations of 200 characters.
    struct LongHistory {
        LongHistory()
        {
            shell.manage(fake_settings_store());
            history = HistoryManager::create(shell).value();
            entry.transcription_text = "As long as what people usually say. ";
            while (entry.transcription_text.size() < 200)
                entry.transcription_text += "Some more words ";
            entry.timestamp = 1'800'000'000;
            Database { history->db_path() }.run(
                "WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 100000) "
                "INSERT INTO transcription_history (file_name, timestamp, title, transcription_text) "
                "SELECT '', ?1 + n * 60, 'Recording', ?2 FROM numbers",
                { entry.timestamp, entry.transcription_text });
        }

        FakeUserFolders user;
        Shell shell;
        std::shared_ptr<HistoryManager> history;
        HistoryEntry entry;
    };

    void find_page(benchmark::State& state, std::string const& query)
    {
        LongHistory const user;
        for (auto _ : state)
            user.history->work_on([&](Database& database) { query_history_page(database, { query }, {}, 30); }).value();
    }
}

// A dictation's entry beside 100,000 others, and a file of its own for the text. Aim: under 10 ms; both wait for the
// disk.
static void dictation_saves_entry(benchmark::State& state)
{
    LongHistory const user;
    compare(
        state, [&] { benchmark::DoNotOptimize(user.history->save_history_entry(user.entry).value()); },
        [&] { write_file(user.user.path() / "text", user.entry.transcription_text).value(); });
}
BENCHMARK(dictation_saves_entry)->UseManualTime()->Unit(benchmark::kMillisecond);

// A page of the list, for a word that no entry has. Aim: under 100 ms.
static void history_search(benchmark::State& state) { find_page(state, "nowhere"); }
BENCHMARK(history_search)->Unit(benchmark::kMillisecond);

// Aim: under 5 ms.
static void history_first_page(benchmark::State& state) { find_page(state, ""); }
BENCHMARK(history_first_page)->Unit(benchmark::kMillisecond);

// Aim: under 150 ms.
static void history_statistics(benchmark::State& state)
{
    LongHistory const user;
    for (auto _ : state)
        benchmark::DoNotOptimize(count_dictations(*user.history).value());
}
BENCHMARK(history_statistics)->Unit(benchmark::kMillisecond);

// Aim: under 2 s.
static void history_export(benchmark::State& state)
{
    LongHistory const user;
    for (auto _ : state)
        benchmark::DoNotOptimize(export_history(*user.history, {}, user.user.path() / "all.md").value());
}
BENCHMARK(history_export)->Unit(benchmark::kMillisecond);

}
