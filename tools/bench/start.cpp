#include "libs/base/child.h"
#include "libs/platform/folders.h"

#include <benchmark/benchmark.h>

namespace sorvek {

// The help, from start to end. Aim: "more_ms", what it takes beyond a program that does nothing, under 10.
static void start_help(benchmark::State& state)
{
    auto const time = [&](std::filesystem::path const& program, std::vector<std::string> arguments) {
        auto const start = Clock::now();
        auto const child = Child::start(program, std::move(arguments), { .output = ChildOptions::Stream::Null });
        if (!child || !child->wait()->success())
            state.SkipWithError("the program failed");
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    double more = 0;
    for (auto _ : state) {
        auto const ours = time(executable_folder() / "sorvek", { "--help" });
        more += ours - time("true", {});
        state.SetIterationTime(ours);
    }
    state.counters["more_ms"] = benchmark::Counter(more * 1000, benchmark::Counter::kAvgIterations);
}
BENCHMARK(start_help)->UseManualTime()->Unit(benchmark::kMillisecond);

}
