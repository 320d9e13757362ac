#pragma once
#include "libs/base/clock.h"
#include "libs/shell/shell.h"

#include <span>

namespace sorvek {

struct CliArgs;

// What a start of the program asks the running one for: by its options a dictation begins, ends or is cancelled;
// without them the main window comes to the front. `arguments` are as the system gave them, and `started_at` is when
// that process began. Main thread.
void handle_second_instance(Shell&, std::span<std::string const> arguments, Clock::time_point started_at);

// The first start's own request, once everything is up.
void handle_first_instance_toggle(Shell&, CliArgs const&);

}
