#include "src/settings/settings.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/shell/shell.h"
#include "tools/bench/compare.h"

namespace sorvek {

// A user with 500 custom words and 8 API keys, whose disk is quick.
struct ManySettings {
    FakeUserFolders user;
    Shell shell;

    ManySettings()
    {
        shell.manage(fake_settings_store());
        update_settings(shell, [](AppSettings& settings) {
            for (int i = 0; i < 500; ++i)
                settings.custom_words.push_back("custom word " + std::to_string(i));
            for (auto& [provider, key] : settings.post_process_api_keys)
                key.enter("sk-" + std::string(48, 'x'));
        });
    }
};

// Aim: at most 6 times a copy of the record.
static void settings_load(benchmark::State& state)
{
    ManySettings program;
    auto const settings = load_settings(program.shell);
    compare(
        state, [&] { benchmark::DoNotOptimize(load_settings(program.shell)); },
        [&] { benchmark::DoNotOptimize(AppSettings { settings }); });
}
BENCHMARK(settings_load)->UseManualTime()->Unit(benchmark::kMicrosecond);

static void settings_update(benchmark::State& state)
{
    ManySettings program;
    for (auto _ : state)
        update_settings(program.shell, [](AppSettings& settings) { ++settings.hold_threshold_ms; });
}
BENCHMARK(settings_update)->Unit(benchmark::kMicrosecond);

}
