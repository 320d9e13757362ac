#include "src/text_clean_up/clean_up.h"

#include <random>

#include <benchmark/benchmark.h>

namespace sorvek {

// A minute of speech against a long list. Aim: under 10 ms.
static void text_with_custom_words(benchmark::State& state)
{
    std::mt19937 random { 1 };
    auto const word = [&] {
        std::string letters(3 + random() % 9, ' ');
        for (auto& letter : letters)
            letter = "eeetttaaooinshrdlucmfwypvbgkjqxz"[random() % 32];
        return letters;
    };
    AppSettings settings;
    std::generate_n(std::back_inserter(settings.custom_words), 500, word);
    std::string text;
    for (int i = 0; i < 200; ++i)
        text += word() + ' ';
    for (auto _ : state)
        benchmark::DoNotOptimize(clean_up_transcript(text, settings, {}, {}));
}
BENCHMARK(text_with_custom_words)->Unit(benchmark::kMillisecond);

}
