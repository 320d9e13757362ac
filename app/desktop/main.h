#pragma once

namespace sorvek {
class Shell;
struct CliArgs;
}

// The functions that the program calls in the module sorvek-desktop.so, found by their names. Both belong on the first
// thread.

// Runs the desktop and returns the exit code.
extern "C" int desktop_main(sorvek::Shell&, sorvek::CliArgs const&);
// Says why there will be no desktop, until the user closes it. Does nothing without a display.
extern "C" void desktop_start_failure(sorvek::Shell&, char const* sentence);
