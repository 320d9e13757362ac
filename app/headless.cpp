#include "app/headless.h"

#include "libs/base/elapsed.h"
#include "libs/base/speech.h"
#include "src/models/model_manager.h"
#include "src/sound_files/wav_reader.h"
#include "src/start/cli.h"
#include "src/start/logging.h"
#include "src/transcription/accelerators.h"
#include "src/transcription/transcriber.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <system_error>

#include <fmt/format.h>

namespace sorvek {

namespace {

    // What --json prints of a transcription.
    struct TranscriptionReport {
        double audio_secs = 0;
        std::int64_t best_ms = 0;
        std::optional<std::string> bound_backend {};
        std::int64_t load_ms = 0;
        std::string model;
        std::string requested_device;
        double rtf = 0; // how many seconds of audio in one
        std::string text {};
        std::vector<std::int64_t> transcribe_ms {};
    };

}

template<>
Type const& type_of<TranscriptionReport>()
{
    static constexpr Field fields[] = {
        field<&TranscriptionReport::audio_secs>("audio_secs", ""),
        field<&TranscriptionReport::best_ms>("best_ms", ""),
        field<&TranscriptionReport::bound_backend>("bound_backend", ""),
        field<&TranscriptionReport::load_ms>("load_ms", ""),
        field<&TranscriptionReport::model>("model", ""),
        field<&TranscriptionReport::requested_device>("requested_device", ""),
        field<&TranscriptionReport::rtf>("rtf", ""),
        field<&TranscriptionReport::text>("text", "", Field::Secret),
        field<&TranscriptionReport::transcribe_ms>("transcribe_ms", ""),
    };
    static constexpr Type type = record<TranscriptionReport>("TranscriptionReport", "", fields);
    return type;
}

namespace {

    // Why a command came to nothing, and the program's exit code for it.
    struct Failure {
        int exit_code;
        std::string message;
    };
    template<typename T = void>
    using Outcome = std::expected<T, Failure>;

    constexpr int failed = 1;
    constexpr int wrong_input = 2; // The user can put it right.

    template<typename... Arguments>
    std::unexpected<Failure> refuse(int code, fmt::format_string<Arguments...> message, Arguments&&... arguments)
    {
        return std::unexpected(Failure { code, fmt::format(message, std::forward<Arguments>(arguments)...) });
    }

    std::string device_list(std::vector<DeviceInfo> const& devices)
    {
        if (devices.empty())
            return "No Ostrel compute devices registered.";
        std::string text = "Ostrel compute devices:";
        for (auto const& device : devices)
            text += fmt::format("\n  index={} kind={} name={} vram={}MB",
                device.index ? std::to_string(*device.index) : "-", device.kind,
                device.description.empty() ? device.name : device.description, device.memory_total >> 20);
        return text;
    }

    std::string model_list(std::vector<ModelInfo> const& models)
    {
        if (models.empty())
            return "No models available.";
        std::size_t width = 0;
        for (auto const& model : models)
            width = std::max(width, model.id.size());
        std::string text = "Available models (✓ = installed):";
        for (auto const& model : models) {
            // fmt would fill up to columns, of which some characters take two.
            auto const fill = width - static_cast<std::size_t>(std::ranges::count_if(model.id, [](char c) {
                return (static_cast<unsigned char>(c) & 0xc0) != 0x80;
            }));
            text += fmt::format("\n  {}  {}{}  {}{}", model.is_downloaded ? "✓" : " ", model.id, std::string(fill, ' '),
                model.name, model.is_recommended ? "  [recommended]" : "");
        }
        return text;
    }

    Outcome<WavReader> open_speech(std::filesystem::path const& path)
    {
        auto wav = WavReader::open(path);
        if (!wav)
            return refuse(wrong_input, "cannot open {}: {}", path.string(), wav.error().message);
        if (auto const& format = wav->format(); format != recording_format)
            return refuse(wrong_input, "expected 16 kHz mono 16-bit PCM WAV, got {} Hz / {} ch / {}-bit {}",
                format.sample_rate, format.channels, format.bits_per_sample, format.is_float ? "Float" : "Int");
        return std::move(*wav);
    }

    // How much was transcribed is in the report from then on.
    Outcome<std::string> transcribe(Transcriber& transcriber, WavReader& wav, CliArgs const& args, double& seconds)
    {
        bool is_read = true;
        std::size_t length = 0;
        auto const read = [&](std::size_t most) {
            auto samples = wav.read_16_bit(most);
            is_read = samples.has_value();
            length += is_read ? samples->size() : 0;
            return samples;
        };
        auto output = transcriber.transcribe_long(LoadedModel::Use::Dictation, read, {}, [](auto) {});
        if (!is_read)
            return refuse(wrong_input, "failed to read {}: {}", args.transcribe_file->string(), output.error().message);
        if (!output)
            return refuse(failed, "transcribe failed: {}", output.error().message);
        seconds = speech_seconds(length);
        return std::move(output->text);
    }

    Outcome<TranscriptionReport> transcribe_file(Shell& shell, std::shared_ptr<ModelManager> const& models,
        std::shared_ptr<LoadedModel> const& model, CliArgs const& args)
    {
        auto wav = open_speech(*args.transcribe_file);
        if (!wav)
            return std::unexpected(wav.error());
        TranscriptionReport report {
            .model = args.model ? *args.model : models->selected_model(),
            .requested_device = args.device_index ? fmt::format("index {}", *args.device_index) : "settings",
        };
        if (report.model.empty())
            return refuse(wrong_input, "no model selected (pass --model or pick one in the app)");

        auto const load_start = Clock::now();
        if (auto const loaded = model->load_transcription_model(report.model, args.device_index); !loaded)
            return refuse(failed, "load_model('{}') failed: {}", report.model, loaded.error().message);
        report.load_ms = milliseconds_since(load_start);
        if (auto const loaded = model->info())
            report.bound_backend = loaded->backend;
        init_transcription_engine(*model->engine().shared); // The load has brought the list of devices along.

        Transcriber transcriber { shell, models, model };
        for (std::uint64_t run = 1; run <= std::max<std::uint64_t>(args.repeat.value_or(1), 1); ++run) {
            // The settings may want the model unloaded after each use.
            if (!model->info())
                if (auto const loaded = model->load_transcription_model(report.model, args.device_index); !loaded)
                    return refuse(failed, "reload before run {} failed: {}", run, loaded.error().message);
            if (run > 1)
                wav = open_speech(*args.transcribe_file);
            if (!wav)
                return std::unexpected(wav.error());
            auto const start = Clock::now();
            auto text = transcribe(transcriber, *wav, args, report.audio_secs);
            if (!text)
                return std::unexpected(text.error());
            report.transcribe_ms.push_back(milliseconds_since(start));
            report.text = std::move(*text);
        }
        report.best_ms = std::ranges::min(report.transcribe_ms);
        if (report.best_ms > 0)
            report.rtf = report.audio_secs / (static_cast<double>(report.best_ms) / 1000);
        return report;
    }

    std::string report_text(TranscriptionReport const& report)
    {
        return fmt::format("model={} device={} backend={} audio={:.2f}s load={}ms best={}ms rtf={:.2f}x\ntext: {}",
            report.model, report.requested_device, report.bound_backend.value_or("?"), report.audio_secs,
            report.load_ms, report.best_ms, report.rtf, report.text);
    }

    // Results go to standard output, and nothing else does.
    void print(std::string text)
    {
        text += '\n';
        if (std::fputs(text.c_str(), stdout) < 0 || std::fflush(stdout) != 0)
            throw std::system_error { errno, std::generic_category(), "failed printing to stdout" };
    }

    Outcome<> run_commands(Shell& shell, CliArgs const& args)
    {
        log_start_diagnostics();
        share_settings_file(shell);
        auto const models = ModelManager::create(shell, ModelManager::Selection::Private);
        if (!models)
            return refuse(failed, "Failed to initialize model manager: {}", models.error().full_text());
        // The list of models does without the speech engine.
        std::shared_ptr<LoadedModel> model;
        if (args.list_devices || args.transcribe_file) {
            auto created = LoadedModel::create(shell, *models);
            if (!created)
                return refuse(failed, "Failed to initialize transcription manager: {}", created.error().full_text());
            model = std::move(*created);
        }

        if (args.list_devices) {
            auto const devices = list_compute_devices(*model->engine().shared);
            if (!devices)
                return refuse(failed, "compute devices could not be listed (see the log for why)");
            print(device_list(*devices));
        }
        if (args.list_models && (!args.list_devices || args.transcribe_file)) {
            auto const list = (*models)->get_available_models();
            print(args.json ? pretty_json_text(list) : model_list(list));
        }
        if (!args.transcribe_file)
            return {};
        auto const report = transcribe_file(shell, *models, model, args);
        model->unload_model_timed(); // Its process must not outlive us.
        if (!report)
            return std::unexpected(report.error());
        print(args.json ? json_text(*report) : report_text(*report));
        return {};
    }

}

int run_headless(Shell& shell, CliArgs const& args)
{
    Outcome<> outcome;
    try {
        outcome = run_commands(shell, args);
    } catch (std::exception const& exception) {
        auto const* const error = dynamic_cast<std::system_error const*>(&exception);
        if (error && error->code() == std::errc::broken_pipe)
            return failed; // Our reader has seen enough.
        outcome = refuse(failed, "headless transcription panicked: {}", exception.what());
    }
    if (outcome)
        return 0;
    std::fputs(fmt::format("error: {}\n", outcome.error().message).c_str(), stderr);
    return outcome.error().exit_code;
}

}
