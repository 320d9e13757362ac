#pragma once
#include <functional>
#include <string>

namespace sorvek {

class Shell;

// Shows a sentence and waits until the user has read it. A desktop start manages it.
using StartFailureDialog = std::function<void(std::string const& sentence)>;

// The program can't start. Tells the user why, on standard error and on a desktop in a dialog too: who starts it from a
// menu sees no terminal. Then it ends. Main thread.
[[noreturn]] void fail_start(Shell&, std::string const& sentence, int exit_code = 101);

}
