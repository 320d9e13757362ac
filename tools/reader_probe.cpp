// Tries the steps of reading aloud on texts of your own.
//
//     build/reader_probe split <letter.txt                       the sentences, one a line
//     build/reader_probe say --speed 1.5 "Good morning." a.wav   a sentence as sound
//     build/reader_probe make-voices /tmp/voices                 stands in for the downloaded voices; they only hum

#include "libs/base/text.h"
#include "src/reader/reading_text.h"
#include "src/reader/synthesis.h"
#include "src/reader/tests/stand_in_voices.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <fstream>
#include <iostream>
#include <iterator>

using namespace sorvek;

namespace {

constexpr auto usage = R"(Usage: reader_probe COMMAND

  split                                                        prints the sentences of standard input, one a line
  say [--voices FOLDER] [--voice F1] [--speed 1] TEXT FILE.wav speaks
  make-voices FOLDER                                           writes voices that hum, in the size of the real ones
)";

int report(Error const& error)
{
    fmt::print(stderr, "error: {}\n", error.full_text());
    return 1;
}

void write_wav(std::string const& path, Sound const& sound)
{
    std::vector<std::int16_t> samples;
    for (auto const sample : sound.samples)
        samples.push_back(static_cast<std::int16_t>(std::lround(std::clamp(sample, -1.0f, 1.0f) * 32767)));
    std::ofstream file { path, std::ios::binary };
    auto const size = static_cast<std::uint32_t>(samples.size() * sizeof(std::int16_t));
    auto const put = [&](auto... values) { (file.write(reinterpret_cast<char const*>(&values), sizeof values), ...); };
    file << "RIFF";
    put(36 + size);
    file << "WAVEfmt ";
    put(std::uint32_t { 16 }, std::uint16_t { 1 }, std::uint16_t { 1 }, sound.sample_rate, sound.sample_rate * 2,
        std::uint16_t { 2 }, std::uint16_t { 16 });
    file << "data";
    put(size);
    file.write(reinterpret_cast<char const*>(samples.data()), size);
}

int say(std::span<char* const> arguments)
{
    SynthesisRequest request { .text = {}, .language = "en", .voice = "F1" };
    for (; arguments.size() > 2; arguments = arguments.subspan(2)) {
        std::string_view const option = arguments[0];
        std::string_view const value = arguments[1];
        if (option == "--voices")
            request.voice_folder = value;
        else if (option == "--voice")
            request.voice = value;
        else if (option == "--speed")
            std::from_chars(value.data(), value.data() + value.size(), request.speed);
        else
            return fmt::print(stderr, usage), 2;
    }
    request.text = arguments[0];
    auto const sound = TtsEngine {}.run(request);
    if (!sound)
        return report(sound.error());
    write_wav(arguments[1], *sound);
    return 0;
}

}

int main(int argument_count, char** argument_values)
{
    std::span const arguments { argument_values + 1, static_cast<std::size_t>(argument_count - 1) };
    std::string_view const command = arguments.empty() ? "" : arguments[0];
    if (command == "split" && arguments.size() == 1) {
        std::string const text { std::istreambuf_iterator { std::cin }, {} };
        for (auto const& sentence : prepare_reading_text(text))
            fmt::print("{}\n", sentence.text);
        return 0;
    }
    if (command == "say" && arguments.size() >= 3 && arguments.size() % 2 == 1)
        return say(arguments.subspan(1));
    if (command == "make-voices" && arguments.size() == 2) {
        auto const written = write_stand_in_voices(arguments[1], true);
        return written ? 0 : report(written.error());
    }
    fmt::print(stderr, usage);
    return 2;
}
