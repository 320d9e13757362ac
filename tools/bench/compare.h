#pragma once
#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

#include <sys/resource.h>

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

// How often the program's threads wake up in two seconds in which it has nothing to do.
inline double wakeups_at_rest()
{
    auto const waits = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_nvcsw;
    };
    std::this_thread::sleep_for(std::chrono::milliseconds { 100 });
    auto const before = waits();
    std::this_thread::sleep_for(std::chrono::seconds { 2 });
    return static_cast<double>(waits() - before - 1); // without this sleep
}

}
