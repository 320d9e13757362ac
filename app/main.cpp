#include "app/desktop/main.h"
#include "app/headless.h"
#include "libs/platform/folders.h"
#include "libs/shell/shell.h"
#include "src/cli.h"
#include "src/engine_supervisor/worker.h"
#include "src/start.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

using namespace sorvek;

namespace {
constexpr int fatal_start_error = 101;

// Otherwise the first file that we open would take a missing stream's place, and get what is printed.
void open_missing_streams()
{
    for (auto const fd : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO })
        if (fcntl(fd, F_GETFD) < 0 && errno == EBADF)
            open("/dev/null", O_RDWR);
}

std::size_t terminal_columns()
{
    winsize size {};
    return ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 ? size.ws_col : 0;
}

// GTK and WebKit take a tenth of a second to load: only who needs windows pays for them.
int run_desktop(Shell& shell, CliArgs const& args)
{
    auto const path = executable_folder() / "sorvek-desktop.so";
    auto* const module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto* const function = module ? dlsym(module, "desktop_main") : nullptr;
    if (!function) {
        std::fprintf(stderr, "Sorvek can't load its windows: %s\n", dlerror());
        return fatal_start_error;
    }
    return reinterpret_cast<decltype(&desktop_main)>(function)(shell, args);
}
}

int main(int argc, char** argv)
{
    open_missing_streams();
    std::signal(SIGPIPE, SIG_IGN); // A reader that goes away is an error of that write, not our end.
    prepare_environment();
    if (argc > 1 && std::strcmp(argv[1], "--transcribe-worker") == 0)
        return run_transcribe_worker();

    auto const args = parse_cli_args({ argv, static_cast<std::size_t>(argc) }, terminal_columns());
    if (!args) {
        std::fputs(args.error().text.c_str(), args.error().exit_code == 0 ? stdout : stderr);
        return args.error().exit_code;
    }

    auto console_log = decide_start_values();
    Shell shell;
    if (auto const logging = start_logging(shell, std::move(console_log), args->is_headless()); !logging) {
        std::fprintf(stderr, "Sorvek can't start: %s\n", logging.error().full_text().c_str());
        return fatal_start_error;
    }
    shell.exit_now(args->is_headless() ? run_headless(shell, *args) : run_desktop(shell, *args));
}
