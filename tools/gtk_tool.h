#pragma once
#include "app/desktop/windows.h"
#include "libs/shell/gtk/gtk_main_loop.h"
#include "src/settings/settings.h"
#include "src/start/environment.h"
#include "src/start/logging.h"

#include <csignal>

namespace sorvek {

// Runs a developer's program that shows the program's windows. `begin` is called on the main thread once they are open;
// what it captures must live as long as the shell. Ends the process.
template<typename Begin>
[[noreturn]] void run_gtk_tool(Begin const& begin)
{
    std::signal(SIGPIPE, SIG_IGN);
    prepare_environment();
    prepare_desktop_environment();
    auto console_log = decide_start_values();
    Shell shell;
    if (!start_logging(shell, std::move(console_log), true) || !start_gtk(shell))
        shell.exit_now(101);
    share_settings_file(shell); // A tool leaves the user's settings as they are.
    GtkMainLoop loop;
    shell.exit_now(shell.run(loop, [&] {
        open_windows(shell);
        begin(shell);
    }));
}

}
