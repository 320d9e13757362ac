#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/shell/shell.h"
#include "src/models/model_manager.h"
#include "src/transcription/tests/stand_in_engine.h"
#include "src/voice_activity/chunking.h"

#include <random>

#include <benchmark/benchmark.h>

namespace sorvek {

// Half a minute of speech, but for the engine's own work. Aim: under 10 ms.
static void transcription_overhead(benchmark::State& state)
{
    FakeUserFolders const user;
    Shell shell;
    shell.manage(fake_settings_store());
    StandInEngine engine;
    auto const models = ModelManager::create(shell, ModelManager::Selection::Private).value();
    auto const model = LoadedModel::create(shell, models, engine.start()).value();
    model->load_transcription_model(models->selected_model()).value();
    Transcriber transcriber { shell, models, model };
    auto const samples = std::make_shared<std::vector<float>>(30 * 16'000);
    for (auto _ : state)
        benchmark::DoNotOptimize(transcriber.transcribe_samples(Clock::now(), samples).value());
}
BENCHMARK(transcription_overhead)->UseRealTime()->Unit(benchmark::kMillisecond);

// Where to cut an hour, found without the speech engine. Aim: under 3 s.
static void transcription_cuts(benchmark::State& state)
{
    std::minstd_rand random;
    std::normal_distribution<float> noise;
    std::vector<float> hour(std::size_t { 3'600 } * 16'000);
    for (std::size_t i = 0; i < hour.size(); ++i)
        hour[i] = noise(random) * (i / 32'000 % 3 == 0 ? 0.001F : 0.1F); // four seconds "speech", two seconds pause
    for (auto _ : state) {
        ChunkPlanner planner { [] { return create_vad_backend(VadBackend::EnergyDetector); } };
        planner.push(hour);
        planner.finish();
        int chunks = 0;
        while (planner.next())
            ++chunks;
        if (chunks < 90)
            state.SkipWithError("no pauses found");
    }
}
BENCHMARK(transcription_cuts)->Unit(benchmark::kSecond);

}
