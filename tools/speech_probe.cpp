// Tries the steps around the speech engine on files and texts of your own.
//
//     build/speech_probe chunks speech.wav --vad earshot      where a long recording is cut
//     echo "um, hi alise" | build/speech_probe clean --set 'custom_words=["Alice"]'
//     echo "hi alise" | build/speech_probe rewrite http://localhost:11434/v1 llama3

#include "libs/base/log_targets.h"
#include "libs/base/speech.h"
#include "libs/base/text.h"
#include "libs/platform/fake/store_file.h"
#include "libs/shell/shell.h"
#include "src/post_processing/post_processing.h"
#include "src/settings/settings.h"
#include "src/text_clean_up/clean_up.h"
#include "src/voice_activity/chunking.h"
#include "tools/setting_option.h"
#include "tools/speech_file.h"

#include <algorithm>
#include <cstdio>
#include <iostream>
#include <iterator>
#include <map>

#include <unistd.h>

using namespace sorvek;

namespace {
constexpr auto usage = R"(Usage: speech_probe COMMAND

  chunks WAV [--vad silero|earshot]              prints speech, pauses and cuts, in seconds
  clean [--language CODE] [--set KEY=VALUE]...   cleans the text of standard input as these settings want it
  rewrite [--set KEY=VALUE]... URL MODEL         has it rewritten by a language model; fails with the same text
)";

int report(std::string_view error)
{
    fmt::print(stderr, "error: {}\n", error);
    return 1;
}

int print_chunks(std::string const& file, VadBackend backend)
{
    auto samples = read_speech(file);
    if (!samples)
        return report(samples.error().full_text());
    ChunkPlanner planner { [&] { return create_vad_backend(backend); } };
    planner.push(*samples);
    planner.finish();

    auto const length = samples->size();
    auto const detector = create_vad_backend(backend);
    auto const frame_size = detector->frame_size();
    samples->resize((length + frame_size - 1) / frame_size * frame_size);
    auto const probabilities = detector->speech_probabilities(*samples);
    if (!probabilities)
        return report(probabilities.error().full_text());
    auto const segments = speech_segments(*probabilities, frame_size, length);

    std::multimap<double, std::string> lines; // by time
    for (auto const& [start, end] : segments)
        lines.emplace(speech_seconds(start),
            fmt::format("speech {:8.2f} to {:8.2f}", speech_seconds(start), speech_seconds(end)));
    for (auto const& pause : speech_pauses(segments, length)) {
        auto const start = speech_seconds(pause.mid) - pause.seconds / 2;
        lines.emplace(start, fmt::format("pause  {:8.2f} to {:8.2f}", start, start + pause.seconds));
    }
    std::size_t cut = 0, chunks = 0;
    for (; auto const chunk = planner.next(); ++chunks)
        if ((cut += chunk->size()) < length)
            lines.emplace(speech_seconds(cut), fmt::format("cut    {:8.2f}", speech_seconds(cut)));
    for (auto const& [time, line] : lines)
        fmt::print("{}\n", line);
    fmt::print("{} stretches of speech, {} chunks\n", segments.size(), chunks);
    return 0;
}

int clean(std::span<char* const> options)
{
    AppSettings settings;
    LanguageEvidence evidence;
    for (; options.size() >= 2; options = options.subspan(2)) {
        std::string_view const option = options[0];
        if (option == "--language") {
            evidence = { LanguageEvidence::Kind::UserSelected, options[1] };
        } else if (option == "--set") {
            if (auto const applied = apply_setting_option(settings, options[1]); !applied)
                return report(applied.error().message);
        } else {
            break;
        }
    }
    if (!options.empty())
        return report(fmt::format("what is '{}'?", options[0]));
    std::string text { std::istreambuf_iterator { std::cin }, {} };
    fmt::print("{}\n", clean_up_transcript(to_valid_utf8(text), settings, evidence, {}));
    return 0;
}

int rewrite(std::span<char* const> options)
{
    auto settings = get_default_settings();
    for (; options.size() >= 4 && options[0] == std::string_view { "--set" }; options = options.subspan(2))
        if (auto const applied = apply_setting_option(settings, options[1]); !applied)
            return report(applied.error().message);
    if (options.size() != 2)
        return report("rewrite needs an address and a model");
    auto const provider
        = std::ranges::find(settings.post_process_providers, std::string { "custom" }, &PostProcessProvider::id);
    provider->base_url = options[0];
    settings.post_process_provider_id = provider->id;
    settings.post_process_models[provider->id] = options[1];
    settings.post_process_selected_prompt_id = settings.post_process_prompts.front().id;

    Shell shell;
    shell.manage(fake_settings_store());
    update_settings(shell, [&](AppSettings& stored) { stored = settings; });
    std::string text { std::istreambuf_iterator { std::cin }, {} };
    auto const outcome = post_process_with_timeout(shell, std::string { trim(text) }, true, {});
    fmt::print("{}\n", outcome.text);
    return outcome.post_process_failed.has_value();
}
}

int main(int argc, char** argv)
{
    set_log_sinks({ console_log_target(STDERR_FILENO, build_console_log_filter().filter) });
    std::span const arguments { argv + 1, static_cast<std::size_t>(std::max(argc - 1, 0)) };
    std::string_view const command = arguments.empty() ? "" : arguments[0];
    if (command == "chunks" && arguments.size() == 2)
        return print_chunks(arguments[1], VadBackend::Silero);
    if (command == "chunks" && arguments.size() == 4 && std::string_view { arguments[2] } == "--vad")
        if (auto const backend = enum_value<VadBackend>(arguments[3]))
            return print_chunks(arguments[1], *backend);
    if (command == "clean")
        return clean(arguments.subspan(1));
    if (command == "rewrite")
        return rewrite(arguments.subspan(1));
    fmt::print(stderr, "{}", usage);
    return 1;
}
