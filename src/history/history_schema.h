#pragma once
#include "libs/base/error.h"

#include <filesystem>

namespace sorvek {

// Makes the history's database, or brings one of any earlier version up to date in one step. One from a later version
// only gets the columns that it lacks.
Result<> prepare_history_database(std::filesystem::path const&);

}
