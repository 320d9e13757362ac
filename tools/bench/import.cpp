#include "libs/base/file.h"
#include "libs/base/tests/temporary_folder.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "src/history/recording_file.h"
#include "src/models/model_manager.h"
#include "src/sound_files/decode.h"
#include "src/sound_files/wav_reader.h"
#include "src/sound_files/wav_writer.h"
#include "src/transcription/tests/stand_in_engine.h"
#include "tools/bench/compare.h"

#include <cstdlib>

#include <fcntl.h>
#include <malloc.h>

namespace sorvek {

// An hour of MP3 on its way into the history, against its decoding alone. Aim: a "ratio" of at most 1.3.
static void import_hour(benchmark::State& state)
{
    TemporaryFolder const folder;
    auto const path = folder / "hour.mp3";
    if (std::system(("ffmpeg -v error -f lavfi -i anoisesrc=d=3600:r=44100:a=0.1 " + path.string()).c_str()) != 0)
        return state.SkipWithError("ffmpeg made no file");
    compare(
        state, [&] { RecordingFile::read_in(folder.path(), path).value().discard(); },
        [&] { decode_audio_file(path, [](auto) -> Result<> { return {}; }).value(); });
}
BENCHMARK(import_hour)->UseManualTime()->Unit(benchmark::kSecond)->Iterations(3);

namespace {
    // The most memory that the process has had since forget_peak(), in MB.
    double peak_memory()
    {
        auto const status = read_file("/proc/self/status").value();
        return std::atof(status.c_str() + status.find("VmHWM:") + 6) / 1024;
    }
    void forget_peak()
    {
        malloc_trim(0);
        FileDescriptor const file { open("/proc/self/clear_refs", O_WRONLY | O_CLOEXEC) };
        write_all(file.get(), "5").value();
    }
}

// What it takes to read files in and to transcribe them, but for the engine. Aim: as many "MB_for_3_h" as
// "MB_for_10_min".
static void import_memory(benchmark::State& state)
{
    FakeUserFolders const user;
    Shell shell;
    shell.manage(fake_settings_store());
    update_settings(shell, [](AppSettings& settings) { settings.vad_backend = VadBackend::EnergyDetector; });
    StandInEngine engine;
    auto const models = ModelManager::create(shell, ModelManager::Selection::Private).value();
    Transcriber transcriber { shell, models, LoadedModel::create(shell, models, engine.start()).value() };
    for (auto _ : state)
        for (auto const& [name, minutes] : { std::pair { "MB_for_10_min", 10 }, { "MB_for_3_h", 180 } }) {
            auto const path = user.path() / "source.wav";
            auto source = WavWriter::create(path).value();
            for (int i = 0; i < minutes; ++i)
                source.write(std::vector<float>(60 * 16'000)).value();
            source.finish().value();
            forget_peak();
            auto const recording = RecordingFile::read_in(user.path(), path).value();
            auto wav = WavReader::open(user.path() / recording.name()).value();
            auto const read = [&](std::size_t most) { return wav.read_16_bit(most); };
            transcriber.transcribe_long(LoadedModel::Use::Background, read, {}, [](auto) {}).value();
            state.counters[name] = peak_memory();
        }
}
BENCHMARK(import_memory)->Unit(benchmark::kSecond)->Iterations(1);

}
