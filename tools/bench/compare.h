#pragma once
#include <benchmark/benchmark.h>

#include <chrono>

namespace sorvek {

// Runs two ways of doing alike work in turns, so that a busy machine slows both. The column "ratio" says how many times
// as long the first one takes.
//
//     void copying(benchmark::State& state) { compare(state, [&] { ours(); }, [&] { theirs(); }); }
//     BENCHMARK(copying)->UseManualTime();
void compare(benchmark::State& state, auto measured, auto yardstick)
{
    using Time = std::chrono::steady_clock;
    std::chrono::duration<double> both[2] {};
    measured(); // What only the first time costs isn't compared.
    yardstick();
    for (auto _ : state) {
        auto const start = Time::now();
        measured();
        auto const middle = Time::now();
        yardstick();
        state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
        both[0] += middle - start;
        both[1] += Time::now() - middle;
    }
    state.counters["ratio"] = both[0] / both[1];
}

}
