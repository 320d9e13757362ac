// The first use of the model catalog, beside what nlohmann's own tree takes for the same text.
#include "src/catalog/catalog.h"
#include "src/catalog/catalog_text.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

using namespace sorvek;

namespace {

void catalog_nlohmann_tree(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(nlohmann::json::parse(catalog_text()));
}
void catalog_first_use(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(parse_model_catalog(catalog_text()));
}

}

BENCHMARK(catalog_nlohmann_tree)->Unit(benchmark::kMillisecond);
BENCHMARK(catalog_first_use)->Unit(benchmark::kMillisecond);
