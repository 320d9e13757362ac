#include "src/reader/reading_text.h"
#include "src/reader/synthesis.h"
#include "tools/bench/compare.h"

#include <cmath>

namespace sorvek {

// Aim: under 50 ms for 1 MB.
static void reader_text_into_sentences(benchmark::State& state)
{
    std::string text;
    while (text.size() < 1'000'000)
        text += "The quick brown fox jumps over the lazy dog, and nobody knows why. It was seen on the 5. of May.\n\n";
    for (auto _ : state)
        benchmark::DoNotOptimize(prepare_reading_text(text));
}
BENCHMARK(reader_text_into_sentences)->Unit(benchmark::kMillisecond);

// The voice that ships, on one core. `share`: of the sentence's length. Aim: under 0.03.
static void reader_voice(benchmark::State& state)
{
    TtsEngine engine;
    SynthesisRequest const request {
        .text = "I called the doctor about the results of the test, and he could not find the keys to his car.",
        .language = "en",
        .voice = "F1",
    };
    double seconds = 0;
    for (auto _ : state) {
        auto const sound = engine.run(request).value();
        seconds = static_cast<double>(sound.samples.size()) / sound.sample_rate;
    }
    state.counters["share"] = benchmark::Counter(
        seconds * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(reader_voice)->Unit(benchmark::kMillisecond);

// Ten seconds at 44.1 kHz, played three times as fast. Aim: under 100 ms.
static void reader_time_stretch(benchmark::State& state)
{
    constexpr auto rate = 44'100;
    std::vector<float> samples(10 * rate);
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = std::sin(static_cast<float>(i) * 0.03f);
    for (auto _ : state)
        benchmark::DoNotOptimize(time_stretch(samples, rate, 2.6f));
}
BENCHMARK(reader_time_stretch)->Unit(benchmark::kMillisecond);

}
