#pragma once
#include "libs/base/error.h"

#include <filesystem>
#include <vector>

namespace sorvek {

// The sound of an audio or video file as 16 kHz mono samples, of any length: a file of N frames at R Hz gives
// ceil(N * 16000 / R). Blocks for as long as the file takes, about a second for half an hour. The message of an error
// is for the user.
Result<std::vector<float>> decode_audio_file(std::filesystem::path const&);

}
