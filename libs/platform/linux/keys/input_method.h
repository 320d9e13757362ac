#pragma once
#include "libs/base/error.h"

#include <string_view>

namespace sorvek {

// Writes a text where the cursor is, through IBus, which GNOME sends all keys through. Nobody is asked, the clipboard
// stays as it is, and neither keys that the user holds nor a half-written Chinese word spoil anything. Fails with
// Unavailable, and writes nothing, where no text field has the focus, where IBus is not there or hangs, and for several
// lines in a terminal, which would run them.
Result<> write_by_input_method(std::string_view text);

}
