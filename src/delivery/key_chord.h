#pragma once
#include "libs/platform/input.h"
#include "src/settings/settings.h"

namespace sorvek {

// Keys that make the focused application do something.

Result<> press_paste_chord(InputSimulator&, PasteMethod);
Result<> press_submit_chord(InputSimulator&, AutoSubmitKey);
// Ctrl+Insert: where Ctrl+C stops a program, it does no harm.
Result<> press_copy_chord(InputSimulator&);

}
