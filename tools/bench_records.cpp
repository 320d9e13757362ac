// Reading and writing 4 MB of transcript, beside what nlohmann's own tree takes for the same text.
#include "libs/engine_binding/records.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

using namespace sorvek;

namespace {

Transcript long_transcript()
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

std::string const& transcript_text()
{
    static auto const text = json_text(long_transcript());
    return text;
}

template<typename Work>
void run(benchmark::State& state, Work work)
{
    auto const& text = transcript_text();
    for (auto _ : state) {
        auto result = work(text);
        benchmark::DoNotOptimize(result);
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

void records_nlohmann_tree(benchmark::State& state)
{
    run(state, [](auto const& text) { return nlohmann::json::parse(text); });
}
void records_read(benchmark::State& state)
{
    run(state, [](auto const& text) { return parse_json<Transcript>(text); });
}
void records_write(benchmark::State& state)
{
    run(state, [transcript = long_transcript()](auto const&) { return json_text(transcript); });
}

}

BENCHMARK(records_nlohmann_tree)->Unit(benchmark::kMillisecond);
BENCHMARK(records_read)->Unit(benchmark::kMillisecond);
BENCHMARK(records_write)->Unit(benchmark::kMillisecond);
