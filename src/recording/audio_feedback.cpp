#include "src/recording/audio_feedback.h"

#include "libs/base/log.h"
#include "libs/platform/folders.h"
#include "src/settings/settings.h"
#include "src/sound_files/media_file.h"
#include "src/sound_files/wav_reader.h"

#include <algorithm>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::audio_feedback";
    constexpr std::chrono::seconds list_limit { 3 };
    constexpr std::chrono::seconds player_limit { 5 };

    struct Sound {
        std::uint32_t sample_rate = 0;
        std::uint16_t channels = 0;
        std::vector<float> samples {};
    };

    Result<Sound> load_sound(std::filesystem::path const& path)
    {
        // The user waits for it: a plain WAV file is played without the decoders, which take 80 ms to load.
        if (auto wav = WavReader::open(path); wav && wav->format().bits_per_sample == 16 && !wav->format().is_float)
            if (auto samples = wav->read_16_bit())
                return Sound { wav->format().sample_rate, wav->format().channels, std::move(*samples) };

        auto const file = MediaFile::open(path);
        if (!file)
            return std::unexpected(file.error());
        for (Sound sound;;) {
            auto const block = (*file)->next_block();
            if (!block)
                return std::unexpected(block.error());
            if (!*block)
                return sound;
            sound.sample_rate = (*block)->sample_rate;
            sound.channels = static_cast<std::uint16_t>((*block)->channels);
            sound.samples.insert(sound.samples.end(), (*block)->samples.begin(), (*block)->samples.end());
        }
    }
}

std::optional<std::filesystem::path> resolve_feedback_sound_path(SoundTheme theme, FeedbackSound sound)
{
    auto const* const name = sound == FeedbackSound::Start ? "start" : "stop";
    switch (theme) {
    case SoundTheme::Marimba:
        return resource_folder() / fmt::format("resources/marimba_{}.wav", name);
    case SoundTheme::Pop:
        return resource_folder() / fmt::format("resources/pop_{}.wav", name);
    case SoundTheme::Custom:
        auto const folder = data_folder();
        if (!folder)
            return {};
        return *folder / fmt::format("custom_{}.wav", name);
    }
    std::unreachable();
}

Result<> play_feedback_sound(Shell& shell, std::filesystem::path const& path)
{
    auto const settings = load_settings(shell);
    auto sound = load_sound(path);
    if (!sound)
        return std::unexpected(sound.error());
    for (auto& sample : sound->samples)
        sample *= settings.audio_feedback_volume;
    auto const output = open_feedback_output(settings.selected_output_device, sound->sample_rate, sound->channels);
    if (!output)
        return fail(audio_failure_text(output.error()));
    auto played = (*output)->play(sound->samples);
    if (played)
        played = (*output)->wait_until_heard();
    if (!played)
        return fail(audio_failure_text(played.error()));
    return {};
}

void play_sound(Shell& shell, std::filesystem::path const& path)
{
    if (auto const played = play_feedback_sound(shell, path); !played)
        log_error(log_target, "Failed to play sound '{}': {}", path.string(), played.error().full_text());
}

void play_feedback(Shell& shell, FeedbackSound which)
{
    auto const settings = load_settings(shell);
    if (!settings.audio_feedback)
        return;
    if (auto const sound = resolve_feedback_sound_path(settings.sound_theme, which))
        play_sound(shell, *sound);
}

// The id of the output of that name. Empty: the default one.
static AudioResult<std::optional<std::string>> output_id(std::optional<std::string> const& selected_device)
{
    if (!selected_device || selected_device == "Default") {
        log_debug(log_target, "Using default device");
        return {};
    }
    auto const endpoints = system_audio().endpoints(Clock::in(list_limit));
    if (!endpoints)
        return std::unexpected(endpoints.error());
    auto const found = std::ranges::find_if(*endpoints, [&](AudioEndpoint const& endpoint) {
        return endpoint.flow == AudioFlow::Output && endpoint.name == *selected_device;
    });
    if (found != endpoints->end())
        return found->id;
    log_warn(log_target, "Device '{}' not found, using default device", *selected_device);
    return {};
}

AudioResult<std::unique_ptr<AudioOutput>> open_feedback_output(
    std::optional<std::string> const& selected_device, std::uint32_t sample_rate, std::uint16_t channels)
{
    auto const id = output_id(selected_device);
    if (!id)
        return std::unexpected(id.error());
    return system_audio().open_output(*id, sample_rate, channels);
}

AudioResult<std::unique_ptr<ClipPlayer>> open_clip_player(std::optional<std::string> const& selected_device,
    std::move_only_function<void(std::uint64_t, AudioResult<>)> on_end)
{
    auto const id = output_id(selected_device);
    if (!id)
        return std::unexpected(id.error());
    return system_audio().open_player(*id, Clock::in(player_limit), std::move(on_end));
}

}
