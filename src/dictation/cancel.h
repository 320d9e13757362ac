#pragma once
#include "libs/shell/shell.h"

namespace sorvek {

// Stops the current dictation wherever it is, and discards it: the microphone, the engine, the text on its way. Returns
// at once; a worker does what can take time. Any thread.
void cancel_current_operation(Shell&);

// The shortcut that cancels is the applications' own key, Escape, at all other times: it is registered only while a
// dictation records. Tell it of each start and stop. Any thread; a worker does it.
void arm_cancel_shortcut(Shell&, bool is_recording);

}
