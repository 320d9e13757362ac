#pragma once
#include "libs/base/clock.h"
#include "libs/base/error.h"
#include "libs/base/file.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace sorvek {

struct ExitStatus {
    int exit_code = 0; // when no signal ended it
    int signal = 0;    // 0: it ended by itself
    // One number for logs. Signals become the codes that users know from other systems: SIGSEGV is 0xc0000005.
    std::uint32_t code() const;
    std::string text() const; // "exit code: 2", "exit code: 1, killed by SIGKILL"
    bool success() const { return signal == 0 && exit_code == 0; }
};

struct ChildOptions {
    enum class Stream { Inherit, Null, Pipe };
    Stream input = Stream::Null;
    Stream output = Stream::Null;
    Stream errors = Stream::Inherit;
    std::map<std::string, std::string> environment {}; // added to our own
};

// A process that we started. Copies mean the same process; any thread may call any member.
//
//     auto child = Child::start("/proc/self/exe", { "--transcribe-worker" }, { .input = Pipe, .output = Pipe });
//     if (auto status = child->wait(Clock::in(2s)); !status) child->kill();
//
// It inherits no descriptor but its three streams, and SIGPIPE at its default. When the last copy goes, a process that
// still runs is killed.
class Child {
public:
    // A name without a slash is looked up on the PATH. Fails with NotFound if there is no such program.
    static Result<Child> start(
        std::filesystem::path const& executable, std::vector<std::string> arguments, ChildOptions const& options = {});

    int pid() const;
    // Our ends of the pipes. The first call gets each one, later ones an empty descriptor.
    FileDescriptor take_input();
    FileDescriptor take_output();
    FileDescriptor take_errors();

    // Once it has ended, both give its status for ever.
    std::optional<ExitStatus> poll() const;
    std::optional<ExitStatus> wait(Clock::time_point until = Clock::never) const;
    // For poll(): readable once it has ended.
    int descriptor() const;
    // Ends it at once. Never waits, takes no lock, and never meets another process that got the same number.
    void kill() const;

private:
    struct State;
    explicit Child(std::shared_ptr<State>);
    std::shared_ptr<State> m_state;
};

}
