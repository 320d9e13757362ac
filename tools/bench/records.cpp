#include "libs/engine_binding/records.h"
#include "tools/bench/compare.h"

#include <nlohmann/json.hpp>

namespace sorvek {

// The words and tokens of a long recording: 4 MB of text.
static Transcript long_transcript()
{
    Transcript transcript;
    for (int i = 0; i < 21'000; ++i) {
        auto const word = "word" + std::to_string(i % 1000);
        transcript.text += word + ' ';
        transcript.words.push_back({ i * 300, i * 300 + 250, i / 10, i, 1, word });
        transcript.tokens.push_back(
            { i, 0.9F - 0.0001F * static_cast<float>(i % 997), i * 300, i * 300 + 250, i / 10, i, word });
    }
    return transcript;
}

// Aim: not slower than nlohmann's own tree.
static void records_read(benchmark::State& state)
{
    auto const text = json_text(long_transcript());
    compare(
        state, [&] { benchmark::DoNotOptimize(parse_json<Transcript>(text)); },
        [&] { benchmark::DoNotOptimize(nlohmann::json::parse(text)); });
}
BENCHMARK(records_read)->UseManualTime()->Unit(benchmark::kMillisecond);

static void records_write(benchmark::State& state)
{
    auto const transcript = long_transcript();
    auto const tree = nlohmann::json::parse(json_text(transcript));
    compare(
        state, [&] { benchmark::DoNotOptimize(json_text(transcript)); },
        [&] { benchmark::DoNotOptimize(tree.dump()); });
}
BENCHMARK(records_write)->UseManualTime()->Unit(benchmark::kMillisecond);

}
