#pragma once
#include "src/sound_files/wav_reader.h"

#include <cstdlib>
#include <filesystem>

#include <fmt/format.h>
#include <unistd.h>

namespace sorvek {

// Sentences with a second of silence after each, as long as asked for, at 16 kHz.
inline std::vector<float> speech(std::size_t seconds)
{
    static auto const sentence = [] {
        auto const path = std::filesystem::temp_directory_path() / fmt::format("bench-speech-{}.wav", getpid());
        auto const command = fmt::format(
            "flite -voice rms 'please send the report to the whole team before friday morning' {}", path.string());
        std::vector<float> samples;
        if (std::system(command.c_str()) == 0)
            samples = WavReader::open(path)->read_16_bit().value();
        std::filesystem::remove(path);
        samples.resize(samples.size() + 16000);
        return samples;
    }();
    std::vector<float> samples;
    while (samples.size() < seconds * 16000)
        samples.insert(samples.end(), sentence.begin(), sentence.end());
    samples.resize(seconds * 16000);
    return samples;
}

}
