#include "app/desktop/main.h"

#include <cstdio>

int desktop_main(sorvek::Shell&, sorvek::CliArgs const&)
{
    std::fputs("This build of Sorvek has no windows.\n", stderr);
    return 1;
}
