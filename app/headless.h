#pragma once

namespace sorvek {

class Shell;
struct CliArgs;

// Does what the command line asks for without windows, and returns the exit code.
int run_headless(Shell&, CliArgs const&);

}
