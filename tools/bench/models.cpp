#include "libs/base/child.h"
#include "libs/base/tests/temporary_folder.h"
#include "libs/platform/folders.h"
#include "src/models/tests/gguf_file.h"

#include <benchmark/benchmark.h>

namespace sorvek {

// The list of models, from start to end. Aims: under 100 ms, and "more_ms", what it takes longer when other programs
// have left 50 language models in the hub's cache, under 20.
static void list_models(benchmark::State& state)
{
    TemporaryFolder const home;
    // The names of a language model's tokens fill megabytes of its head.
    auto const chat = GgufFile()
                          .text("general.architecture", "llama")
                          .texts("tokenizer.ggml.tokens", std::vector<std::string>(200'000, "token"));
    for (int i = 0; i < 50; ++i)
        chat.write(home / "full/hub" / ("models--org--chat" + std::to_string(i)) / "snapshots/c/chat.gguf");

    auto const time = [&](char const* hub) {
        ChildOptions const options {
            .errors = ChildOptions::Stream::Null,
            .environment
            = { { "XDG_DATA_HOME", home / "data" }, { "XDG_STATE_HOME", home / "state" }, { "HF_HOME", home / hub } },
        };
        auto const start = Clock::now();
        auto const child = Child::start(executable_folder() / "sorvek", { "--list-models" }, options);
        if (!child || !child->wait()->success())
            state.SkipWithError("the program failed");
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    time("empty"); // A first start does more.
    double more = 0;
    for (auto _ : state) {
        auto const empty = time("empty");
        more += time("full") - empty;
        state.SetIterationTime(empty);
    }
    state.counters["more_ms"] = benchmark::Counter(more * 1000, benchmark::Counter::kAvgIterations);
}
BENCHMARK(list_models)->UseManualTime()->Unit(benchmark::kMillisecond);

}
