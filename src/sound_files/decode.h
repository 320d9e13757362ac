#pragma once
#include "libs/base/error.h"

#include <filesystem>
#include <functional>
#include <span>
#include <vector>

namespace sorvek {

// The sound of an audio or video file as 16 kHz mono samples, of any length: a file of N frames at R Hz gives
// ceil(N * 16000 / R). Blocks for as long as the file takes, about a second for half an hour. The message of an error
// is for the user.
Result<std::vector<float>> decode_audio_file(std::filesystem::path const&);

// The same in blocks of a few seconds, so that memory doesn't grow with the file. An error of `take` ends the work.
using TakeSamples = std::function<Result<>(std::span<float const>)>;
Result<> decode_audio_file(std::filesystem::path const&, TakeSamples const& take);

}
