#include "libs/shell/start_failure.h"

#include "libs/base/log.h"
#include "libs/shell/shell.h"

#include <cstdio>

namespace sorvek {

void fail_start(Shell& shell, std::string const& sentence, int exit_code)
{
    log_error("tarvo_app_lib", "{}", sentence);
    std::fprintf(stderr, "%s\n", sentence.c_str());
    if (auto const dialog = shell.find<StartFailureDialog>())
        (*dialog)(sentence);
    shell.exit_now(exit_code);
}

}
