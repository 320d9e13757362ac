// Calls commands of the program without its windows, and shows what comes back.
//
//     devcall get_app_dir_path
//     devcall --data /tmp/try change_theme_setting '{"theme":"dark"}'
//     devcall --linger 5 <commands.txt         one "NAME JSON" a line; " &" at its end: go on without the reply
#include "app/core.h"
#include "libs/base/channel.h"
#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/base/thread.h"
#include "libs/shell/shell.h"
#include "src/commands/command_table.h"
#include "src/settings/settings.h"
#include "src/start/cli.h"
#include "src/start/environment.h"
#include "src/start/logging.h"

#include <charconv>
#include <csignal>
#include <cstdio>
#include <iostream>

using namespace sorvek;

namespace {

constexpr auto usage = R"(Usage: devcall [--data FOLDER] [--linger SECONDS] [NAME [JSON]]

Calls a command of the program, or those that standard input lists, and prints each reply and event as a line of JSON.
  --data FOLDER     keep settings, models and logs there, and leave the user's own alone
  --linger SECONDS  go on printing events after the last reply
)";

struct Options {
    std::optional<std::filesystem::path> data;
    std::chrono::duration<double> linger {};
    std::optional<std::string> line; // none: read them from standard input
};

std::optional<Options> parse_options(std::span<char*> arguments)
{
    Options options;
    std::size_t next = 0;
    for (; next + 1 < arguments.size() && std::string_view(arguments[next]).starts_with("--"); next += 2) {
        std::string_view const name = arguments[next];
        std::string_view const value = arguments[next + 1];
        double seconds = 0;
        if (name == "--data" && !value.empty())
            options.data = value;
        else if (name == "--linger" && std::from_chars(value.begin(), value.end(), seconds).ptr == value.end()
            && seconds >= 0 && seconds < 1e6)
            options.linger = std::chrono::duration<double> { seconds };
        else
            return {};
    }
    auto const rest = arguments.subspan(next);
    if (rest.size() > 2 || (!rest.empty() && std::string_view(rest[0]).starts_with("-")))
        return {};
    if (!rest.empty())
        options.line = fmt::format("{} {}", rest[0], rest.size() == 2 ? rest[1] : "");
    return options;
}

// One line, written whole: a reader may be waiting for it.
void print(std::string line)
{
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
}

class Caller {
public:
    explicit Caller(Shell& shell)
        : m_shell(shell)
    {
    }

    // Any thread but the main one. Returns once the reply is there, unless the line ends in " &".
    void call(std::string_view line)
    {
        line = trim(line);
        bool const waits = !line.ends_with(" &");
        if (!waits)
            line = trim(line.substr(0, line.size() - 2));
        if (line.empty())
            return;
        auto const name = line.substr(0, line.find(' '));
        auto const arguments = trim(line.substr(name.size()));
        auto [answer, pending] = make_reply<bool>();
        m_shell.post_to_main([this, name = std::string { name }, arguments = std::string { arguments },
                                 answer = std::move(answer)]() mutable {
            ++m_open;
            auto reply = [this, name, answer = std::move(answer)](CommandReply result) mutable {
                if (result)
                    print(fmt::format(R"({{"reply":{},"value":{}}})", json_text(name), *result));
                else
                    print(fmt::format(R"({{"reply":{},"error":{}}})", json_text(name), json_text(result.error())));
                m_failed |= !result;
                --m_open;
                answer(true);
                end_if_done();
            };
            m_dispatcher.dispatch_invoke({ name, arguments.empty() ? "{}" : arguments, std::move(reply) });
        });
        if (waits)
            (void)pending.wait();
    }

    // Ends the main loop once every reply is there and the time to linger is over.
    void finish(Clock::duration linger)
    {
        m_shell.post_to_main([this, linger] {
            m_linger = linger;
            end_if_done();
        });
    }

private:
    void end_if_done()
    {
        if (m_linger && m_open == 0)
            m_end = m_shell.after(*m_linger, [this] { m_shell.request_exit(m_failed ? 1 : 0); });
    }

    Shell& m_shell;
    CommandDispatcher m_dispatcher { m_shell, command_table() };
    // The main thread's.
    int m_open = 0;
    bool m_failed = false;
    std::optional<Clock::duration> m_linger;
    Registration m_end;
};

}

int main(int count, char** values)
{
    auto const options = parse_options({ values + 1, static_cast<std::size_t>(count - 1) });
    if (!options) {
        std::fputs(usage, stderr);
        return 2;
    }
    std::signal(SIGPIPE, SIG_IGN);
    prepare_environment();
    auto console_log = decide_start_values(options->data);
    Shell shell;
    if (auto const started = start_logging(shell, std::move(console_log), true); !started) {
        std::fprintf(stderr, "%s\n", started.error().full_text().c_str());
        return 101;
    }
    share_settings_file(shell);

    Caller caller { shell };
    auto const events = shell.watch_events([](ShellEvent const& event) {
        print(fmt::format(R"({{"event":{},"payload":{}}})", json_text(event.name), event.json));
    });
    int const code = shell.run([&] {
        initialize_core_logic(shell, {});
        shell.spawn([&] {
            if (options->line)
                caller.call(*options->line);
            else
                for (std::string line; std::getline(std::cin, line);)
                    caller.call(line);
            caller.finish(std::chrono::duration_cast<Clock::duration>(options->linger));
        });
    });
    shell.exit_now(code);
}
