#pragma once

namespace sorvek {

class Shell;
struct CliArgs;

// Brings the program to life but for its windows: the desktop and devcall begin with it. Call it in the setup hook, on
// the main thread; whatever waits for a disk or a device belongs on a thread.
void initialize_core_logic(Shell&, CliArgs const&);

}
