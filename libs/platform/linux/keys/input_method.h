#pragma once
#include "libs/base/error.h"

#include <string_view>

namespace sorvek {

// Writes a text where the cursor is, through IBus, which GNOME sends all keys through. Nobody is asked, the clipboard
// stays as it is, and keys that the user holds spoil nothing. Fails with Unavailable, and writes nothing, where no text
// field has the focus, and for what has to be pasted: long texts, those of several lines, and those of users who write
// with an input method of their own, such as Chinese ones.
Result<> write_by_input_method(std::string_view text);

}
