// Delivers a text as if it had been dictated, to whatever has the focus, and prints "typed", or the code of the
// notice that says what went wrong.
//
//     paste_probe 'hello there'
//     paste_probe --set paste_method=direct --set auto_submit=true hello
//
// The user's own settings are neither read nor changed.
#include "app/desktop/input.h"
#include "libs/base/log_targets.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/linux/x11.h"
#include "src/delivery/paste.h"
#include "src/key_presses/key_presses.h"

#include <cstdio>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

using namespace sorvek;

namespace {

// The file of settings that has only those that the arguments name. Nothing if they make no sense.
std::optional<std::string> read_settings(std::span<char*> arguments)
{
    Json::Object settings;
    for (; arguments.size() >= 2 && arguments[0] == std::string_view("--set"); arguments = arguments.subspan(2)) {
        std::string const setting = arguments[1];
        auto const name_size = setting.find('=');
        if (name_size == setting.npos)
            return {};
        auto const value = setting.substr(name_size + 1);
        auto const number = parse_json<Json>(value); // or true, or false; anything else is text
        settings.push_back({ setting.substr(0, name_size), number ? *number : Json { value } });
    }
    if (!arguments.empty())
        return {};
    return json_text<Json>(Json::Object { { "settings", std::move(settings) } });
}

std::string deliver(Shell& shell, std::string const& settings, std::string text)
{
    auto const settings_file = std::make_shared<FakeDisk>();
    settings_file->text = settings;
    shell.manage(fake_settings_store(settings_file));
    shell.manage(std::make_shared<NoticeStore>());
    open_input(shell);
    auto const has_arrived = shell.run([&] {
        auto started = initialize_input_simulator(shell);
        if (started)
            started = start_paste_thread(shell,
                {
                    .text = std::move(text),
                    .on_end = [&shell](bool has_arrived) { shell.request_exit(has_arrived ? 0 : 1); },
                    .card = std::make_shared<DictationCard>(shell),
                });
        if (!started) {
            std::fprintf(stderr, "%s\n", started.error().full_text().c_str());
            shell.request_exit(1);
        }
    }) == 0;
    KeyPresses { shell, {} }; // What was copied is back before the next use.
    auto const notices = shell.find<NoticeStore>()->notices();
    return has_arrived ? "typed" : notices.empty() ? "failed" : std::string { enum_name(notices[0].code) };
}

// Who has copied last, and who has marked text.
using Owners = std::array<xcb_window_t, 2>;
Owners selection_owners(X11Connection const& display)
{
    return { display.selection_owner(display.atom("CLIPBOARD")), display.selection_owner(XCB_ATOM_PRIMARY) };
}

// What lies on the clipboard goes with the program that put it there. So this one stays, out of the way, until somebody
// copies something else.
void keep_clipboard(X11Connection const& display, Owners const& before)
{
    auto const nowhere = open("/dev/null", O_RDWR);
    for (auto const stream : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO })
        dup2(nowhere, stream);
    auto const now = selection_owners(display);
    auto const is_needed = [&] {
        auto const current = selection_owners(display);
        return (now[0] != before[0] && now[0] != XCB_NONE && current[0] == now[0])
            || (now[1] != before[1] && now[1] != XCB_NONE && current[1] == now[1]);
    };
    while (is_needed())
        std::this_thread::sleep_for(std::chrono::milliseconds { 100 });
}

}

int main(int argc, char** argv)
{
    auto const settings = read_settings({ argv + 1, argv + std::max(argc - 1, 1) });
    if (argc < 2 || !settings || *argv[argc - 1] == '\0') {
        std::fputs("usage: paste_probe [--set KEY=VALUE]... TEXT\n", stderr);
        return 2;
    }
    int ends[2];
    if (pipe(ends) != 0)
        return 1;
    if (fork() != 0) {
        close(ends[1]);
        char exit_code = 1;
        (void)!read(ends[0], &exit_code, 1);
        return exit_code;
    }

    set_log_sinks({ console_log_target(STDERR_FILENO, LogFilter { LogLevel::Warn }) });
    auto const display = X11Connection::open();
    auto const owners = display ? selection_owners(*display) : Owners {};
    static Shell shell; // It lives on with the clipboard.
    auto const outcome = deliver(shell, *settings, argv[argc - 1]);
    char const exit_code = outcome == "typed" ? 0 : 1;
    std::puts(outcome.c_str());
    std::fflush(stdout);
    (void)!write(ends[1], &exit_code, 1);
    if (display)
        keep_clipboard(*display, owners);
    if (auto const clipboard = shell.find<Clipboard>())
        clipboard->hand_over();
    _exit(0);
}
