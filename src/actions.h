#pragma once
#include "libs/shell/shell.h"

namespace sorvek {

// Stops the current dictation wherever it is, and discards it. Any thread.
void cancel_current_operation(Shell&);

}
