#pragma once
#include "libs/base/tests/temporary_folder.h"
#include "src/sound_files/wav_reader.h"

#include <stdexcept>

namespace sorvek {

// A sentence from a speech synthesiser, 16 kHz. It begins and ends with a fifth of a second of silence.
inline std::vector<float> speak(std::string const& sentence)
{
    TemporaryFolder const folder;
    auto const file = (folder / "speech.wav").string();
    if (std::system(("flite -voice slt \"" + sentence + "\" " + file).c_str()) != 0)
        throw std::runtime_error("flite can't speak");
    return WavReader::open(file).value().read_16_bit().value();
}

}
