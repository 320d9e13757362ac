#pragma once
#include "src/history/history_manager.h"

#include <ctime>

namespace sorvek {

// Counts what was dictated; files that were transcribed don't count. Reads every entry: 100,000 take some 80 ms.
Result<HistoryStats> count_dictations(HistoryManager const&);

// The first instant of the day in which `now` lies, as clocks here show it.
std::time_t start_of_day(std::time_t now);

}
