// Loading and changing settings with 500 custom words and 8 API keys, beside copying the record.
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/shell/shell.h"
#include "src/settings/settings.h"

#include <benchmark/benchmark.h>

using namespace sorvek;

namespace {

// A user with many words, whose disk is quick.
struct Program {
    FakeUserFolders user;
    Shell shell;

    Program()
    {
        shell.manage(SettingsStore::open(std::make_unique<FakeStoreFile>(std::make_shared<FakeDisk>())).value());
        update_settings(shell, [](AppSettings& settings) {
            for (int i = 0; i < 500; ++i)
                settings.custom_words.push_back("custom word " + std::to_string(i));
            for (auto& [provider, key] : settings.post_process_api_keys)
                key.enter("sk-" + std::string(48, 'x'));
        });
    }
};

void settings_copy(benchmark::State& state)
{
    Program program;
    auto const settings = load_settings(program.shell);
    for (auto _ : state) {
        auto copy = settings;
        benchmark::DoNotOptimize(copy);
    }
}
void settings_load(benchmark::State& state)
{
    Program program;
    for (auto _ : state) {
        auto settings = load_settings(program.shell);
        benchmark::DoNotOptimize(settings);
    }
}
void settings_update(benchmark::State& state)
{
    Program program;
    for (auto _ : state)
        update_settings(program.shell, [](AppSettings& settings) { ++settings.hold_threshold_ms; });
}

}

BENCHMARK(settings_copy)->Unit(benchmark::kMicrosecond);
BENCHMARK(settings_load)->Unit(benchmark::kMicrosecond);
BENCHMARK(settings_update)->Unit(benchmark::kMicrosecond);
