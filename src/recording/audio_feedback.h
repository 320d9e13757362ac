#pragma once
#include "libs/base/error.h"
#include "libs/platform/audio.h"

#include <filesystem>
#include <optional>

namespace sorvek {

class Shell;
enum class SoundTheme;

// The sounds that tell the user when the program begins and ends to listen.
enum class FeedbackSound { Start, Stop };

// Where the theme's sound lies, whether or not the file exists. Empty when the user has no data folder.
std::optional<std::filesystem::path> resolve_feedback_sound_path(SoundTheme, FeedbackSound);

// Plays the file on the output and with the volume that the user chose. Returns once it was heard: for a worker, not
// for the main thread.
Result<> play_feedback_sound(Shell&, std::filesystem::path const&);
// The same, with a failure that goes to the log.
void play_sound(Shell&, std::filesystem::path const&);
// The sound of the user's theme, if they want sounds.
void play_feedback(Shell&, FeedbackSound);

// The output of that name, or the default one: the settings keep names, and "Default" for none.
AudioResult<std::unique_ptr<AudioOutput>> open_feedback_output(
    std::optional<std::string> const& selected_device, std::uint32_t sample_rate, std::uint16_t channels);

// The same for what is read aloud.
AudioResult<std::unique_ptr<ClipPlayer>> open_clip_player(std::optional<std::string> const& selected_device,
    std::move_only_function<void(std::uint64_t clip, AudioResult<>)> on_end);

}
