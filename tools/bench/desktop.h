#pragma once
#include "libs/base/child.h"
#include "libs/platform/folders.h"

#include <benchmark/benchmark.h>
#include <iterator>
#include <sstream>

namespace sorvek {

// The numbers that a script prints on a desktop of its own.
inline std::vector<double> on_desktop(std::string const& script)
{
    auto const build = executable_folder();
    auto child = Child::start(build / "../tests/with_desktop", { "bash", "-c", script },
        { .output = ChildOptions::Stream::Pipe, .environment = { { "BUILD", build } } });
    std::istringstream output { child ? read_file("/dev/fd/" + std::to_string(child->take_output().get())).value_or("")
                                      : "" };
    return { std::istream_iterator<double> { output }, {} };
}

inline void measure(benchmark::State& state, std::vector<char const*> const& names, std::string const& script)
{
    for (auto _ : state) {
        auto const numbers = on_desktop(script);
        if (numbers.size() != names.size())
            return state.SkipWithError("the measurement failed");
        for (std::size_t i = 0; i < names.size(); ++i)
            state.counters[names[i]] = numbers[i];
    }
}

}
