#include "src/catalog/catalog.h"
#include "src/catalog/catalog_text.h"
#include "tools/bench/compare.h"

#include <nlohmann/json.hpp>

namespace sorvek {

// Aim: at most 3 times the parse alone.
static void catalog_first_use(benchmark::State& state)
{
    compare(
        state, [] { benchmark::DoNotOptimize(parse_model_catalog(catalog_text())); },
        [] { benchmark::DoNotOptimize(nlohmann::json::parse(catalog_text())); });
}
BENCHMARK(catalog_first_use)->UseManualTime();

}
