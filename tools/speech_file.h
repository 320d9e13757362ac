#pragma once
#include "libs/base/speech.h"
#include "src/sound_files/wav_reader.h"

namespace sorvek {

// The samples of a WAV file in the form that the speech engine takes.
inline Result<std::vector<float>> read_speech(std::string const& path)
{
    auto wav = WavReader::open(path);
    if (!wav)
        return std::unexpected(wav.error().with_context(path));
    auto const& format = wav->format();
    if (format.sample_rate != speech_rate || format.channels != 1 || format.bits_per_sample != 16 || format.is_float)
        return fail(Error::Kind::Malformed, path + ": not 16 kHz, mono, 16 bit");
    return wav->read_16_bit();
}

}
