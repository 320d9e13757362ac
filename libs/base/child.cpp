#include "libs/base/child.h"

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fmt/format.h>

extern "C" { // glibc 2.36 forgot to say so in this header.
#include <sys/pidfd.h>
}

extern char** environ;

namespace sorvek {

using namespace std::chrono_literals;

std::uint32_t ExitStatus::code() const
{
    switch (signal) {
    case 0:
        return static_cast<std::uint32_t>(exit_code);
    case SIGKILL:
        return 1;
    case SIGSEGV:
    case SIGBUS:
        return 0xc0000005;
    case SIGILL:
        return 0xc000001d;
    case SIGFPE:
        return 0xc0000094;
    case SIGABRT:
        return 0xc0000409;
    default:
        return 128 + static_cast<std::uint32_t>(signal);
    }
}

std::string ExitStatus::text() const
{
    auto const is_system_code = static_cast<std::int32_t>(code()) < 0;
    auto const text = is_system_code ? fmt::format("exit code: {:#x}", code()) : fmt::format("exit code: {}", code());
    auto const* const name = signal == 0 ? nullptr : sigabbrev_np(signal);
    return name ? fmt::format("{}, killed by SIG{}", text, name) : text;
}

struct Child::State {
    int pid = 0;
    FileDescriptor handle; // Names the process itself, not its number.
    std::mutex mutex;
    FileDescriptor input, output, errors;
    std::optional<ExitStatus> status;

    ~State()
    {
        if (handle && !poll()) {
            kill();
            wait(Clock::in(1s));
        }
    }

    std::optional<ExitStatus> poll()
    {
        std::lock_guard const lock { mutex };
        siginfo_t info {};
        if (!status && waitid(P_PIDFD, static_cast<id_t>(handle.get()), &info, WEXITED | WNOHANG) == 0
            && info.si_pid != 0) {
            if (info.si_code == CLD_EXITED)
                status = ExitStatus { .exit_code = info.si_status };
            else
                status = ExitStatus { .signal = info.si_status };
        }
        return status;
    }

    std::optional<ExitStatus> wait(Clock::time_point until)
    {
        for (;;) {
            if (auto const ended = poll())
                return ended;
            auto const now = Clock::now();
            if (now >= until)
                return {};
            // poll's own limit stands still while the machine sleeps.
            auto const slice = until == Clock::never
                ? -1ms
                : std::chrono::ceil<std::chrono::milliseconds>(std::min<Clock::duration>(until - now, 1s));
            pollfd ended { handle.get(), POLLIN, 0 };
            ::poll(&ended, 1, static_cast<int>(slice.count()));
        }
    }

    void kill() const { pidfd_send_signal(handle.get(), SIGKILL, nullptr, 0); }
};

Child::Child(std::shared_ptr<State> state)
    : m_state(std::move(state))
{
}

Result<Child> Child::start(
    std::filesystem::path const& executable, std::vector<std::string> arguments, ChildOptions const& options)
{
    auto const failure = [&](int error_number) {
        return fail(error_number == ENOENT ? Error::Kind::NotFound : Error::Kind::Unavailable,
            fmt::format("starting {}: {}", executable.string(), system_error_text(error_number)));
    };

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    struct Cleanup {
        posix_spawn_file_actions_t& actions;
        posix_spawnattr_t& attributes;
        ~Cleanup()
        {
            posix_spawn_file_actions_destroy(&actions);
            posix_spawnattr_destroy(&attributes);
        }
    } const cleanup { actions, attributes };

    auto state = std::make_shared<State>();
    std::vector<FileDescriptor> theirs; // Open until the child has its copies.
    struct Wanted {
        ChildOptions::Stream stream;
        int number;
        FileDescriptor& ours;
    };
    for (auto const& wanted :
        { Wanted { options.input, STDIN_FILENO, state->input }, Wanted { options.output, STDOUT_FILENO, state->output },
            Wanted { options.errors, STDERR_FILENO, state->errors } }) {
        if (wanted.stream == ChildOptions::Stream::Null) {
            posix_spawn_file_actions_addopen(&actions, wanted.number, "/dev/null", O_RDWR, 0);
        } else if (wanted.stream == ChildOptions::Stream::Pipe) {
            int ends[2];
            if (pipe2(ends, O_CLOEXEC) != 0)
                return failure(errno);
            auto const child_reads = wanted.number == STDIN_FILENO;
            wanted.ours = FileDescriptor { ends[child_reads ? 1 : 0] };
            theirs.emplace_back(ends[child_reads ? 0 : 1]);
            posix_spawn_file_actions_adddup2(&actions, theirs.back().get(), wanted.number);
        }
    }
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);

    sigset_t none, defaults;
    sigemptyset(&none);
    sigemptyset(&defaults);
    for (auto const signal : { SIGPIPE, SIGINT, SIGTERM, SIGHUP, SIGCHLD })
        sigaddset(&defaults, signal);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &defaults);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    arguments.insert(arguments.begin(), executable.string());
    std::vector<char*> argv;
    for (auto& argument : arguments)
        argv.push_back(argument.data());
    argv.push_back(nullptr);

    std::vector<std::string> added;
    for (auto const& [name, value] : options.environment)
        added.push_back(name + "=" + value);
    std::vector<char*> environment;
    for (auto entry = environ; *entry; ++entry) {
        std::string_view const text { *entry };
        if (!options.environment.contains(std::string { text.substr(0, text.find('=')) }))
            environment.push_back(*entry);
    }
    for (auto& entry : added)
        environment.push_back(entry.data());
    environment.push_back(nullptr);

    if (auto const error
        = posix_spawnp(&state->pid, executable.c_str(), &actions, &attributes, argv.data(), environment.data()))
        return failure(error);
    state->handle = FileDescriptor { pidfd_open(state->pid, 0) };
    if (!state->handle) {
        auto const error = errno;
        ::kill(state->pid, SIGKILL);
        waitpid(state->pid, nullptr, 0);
        state->status = ExitStatus { .signal = SIGKILL };
        return failure(error);
    }
    return Child { std::move(state) };
}

int Child::pid() const { return m_state->pid; }

FileDescriptor Child::take_input()
{
    std::lock_guard const lock { m_state->mutex };
    return std::move(m_state->input);
}
FileDescriptor Child::take_output()
{
    std::lock_guard const lock { m_state->mutex };
    return std::move(m_state->output);
}
FileDescriptor Child::take_errors()
{
    std::lock_guard const lock { m_state->mutex };
    return std::move(m_state->errors);
}

std::optional<ExitStatus> Child::poll() const { return m_state->poll(); }
std::optional<ExitStatus> Child::wait(Clock::time_point until) const { return m_state->wait(until); }
int Child::descriptor() const { return m_state->handle.get(); }
void Child::kill() const { m_state->kill(); }

}
