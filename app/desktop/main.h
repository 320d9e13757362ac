#pragma once

namespace sorvek {
class Shell;
struct CliArgs;
}

// The one function that the program calls in the module sorvek-desktop.so, found by its name. Runs the desktop on the
// calling thread, which has to be the first, and returns the exit code.
extern "C" int desktop_main(sorvek::Shell&, sorvek::CliArgs const&);
