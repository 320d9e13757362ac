#include "app/headless.h"

#include <cstdio>

namespace sorvek {

int run_headless(Shell&, CliArgs const&)
{
    std::fputs("This build of Sorvek can't transcribe files or list models and devices.\n", stderr);
    return 1;
}

}
