#pragma once
#include "libs/shell/commands.h"

#include <span>

namespace sorvek {

// Every command that pages may call, in the order of their TypeScript bindings. New rows go where they belong.
std::span<Command const> command_table();

}
