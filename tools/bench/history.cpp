#include "libs/base/file.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "src/history/history_manager.h"
#include "tools/bench/compare.h"

namespace sorvek {

// A dictation's entry beside 100,000 others, and a file of its own for the text. Aim: under 10 ms; both wait for the
// disk.
static void dictation_saves_entry(benchmark::State& state)
{
    FakeUserFolders user;
    Shell shell;
    shell.manage(fake_settings_store());
    auto const history = HistoryManager::create(shell).value();
    HistoryEntry entry;
    entry.transcription_text = std::string(200, 'x');
    entry.timestamp = 1'800'000'000;
    Database database { history->db_path() };
    database.run("WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 100000) "
                 "INSERT INTO transcription_history (file_name, timestamp, title, transcription_text) "
                 "SELECT '', ?1, 'Recording', ?2 FROM numbers",
        { entry.timestamp, entry.transcription_text });
    compare(
        state, [&] { benchmark::DoNotOptimize(history->save_history_entry(entry).value()); },
        [&] { write_file(user.path() / "text", entry.transcription_text).value(); });
}
BENCHMARK(dictation_saves_entry)->UseManualTime()->Unit(benchmark::kMillisecond);

}
