#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "src/commands/tray_menu.h"
#include "src/models/model_manager.h"
#include "src/models/tests/gguf_file.h"
#include "src/settings/settings.h"
#include "src/transcription/loaded_model.h"

#include <benchmark/benchmark.h>

namespace sorvek {

// What a redraw of the tray computes, for 100 models and 100 languages. Aim: under 5 ms.
static void tray_view_and_menu(benchmark::State& state)
{
    FakeUserFolders const user;
    ModelFolders const folders { user.path() / "models", user.path() / "resources", {} };
    std::vector<std::string> languages;
    for (char first = 'a'; first < 'k'; ++first)
        for (char second = 'a'; second < 'k'; ++second)
            languages.push_back({ first, second });
    for (int i = 0; i < 100; ++i)
        GgufFile::whisper()
            .texts("general.languages", languages)
            .write(folders.models_dir / fmt::format("model-{}.gguf", i));
    Shell shell;
    shell.manage(fake_settings_store());
    auto const models = ModelManager::create(shell, ModelManager::Selection::Stored, folders).value();
    shell.manage(models);
    shell.manage(LoadedModel::create(shell, models).value());
    update_settings(shell, [](AppSettings& settings) { settings.selected_model = "model-1"; });
    for (auto _ : state)
        benchmark::DoNotOptimize(tray_menu(compute_tray_view(shell, TrayActivity::Idle, {})));
    auto const view = compute_tray_view(shell, TrayActivity::Idle, {});
    state.counters["models"] = static_cast<double>(view.models.size());
    state.counters["languages"]
        = view.languages ? static_cast<double>(view.languages->primary.size() + view.languages->others.size()) : 0;
}
BENCHMARK(tray_view_and_menu)->Unit(benchmark::kMillisecond);

}
