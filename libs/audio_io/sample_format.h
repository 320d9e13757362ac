#pragma once
#include "libs/platform/audio.h"

#include <string_view>

namespace sorvek::audio_io {

std::size_t sample_size(SampleFormat);             // bytes that a sample takes
std::string_view sample_format_name(SampleFormat); // "DsdU16"

}
