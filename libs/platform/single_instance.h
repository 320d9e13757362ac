#pragma once
#include "libs/base/clock.h"
#include "libs/base/file.h"
#include "libs/base/thread.h"

namespace sorvek {

// Lets a desktop program run once for each user. Every later start hands its arguments to the one that runs, and ends.
//
//     auto instance = SingleInstance::start(arguments, [&](auto arguments, auto started_at, auto answer) { … });
//     if (instance && !*instance) return 0;                             // The other one has taken them.
class SingleInstance {
public:
    using Arguments = std::vector<std::string>; // bytes as the system gave them, the program's own name first
    // Runs on a thread of its own for each later start, which waits until `answer` is called, 5 s at most. On a busy
    // machine its process may have begun long before.
    using Handler = std::move_only_function<void(
        Arguments, Clock::time_point started_at, std::move_only_function<void()> answer)>;

    // Empty: another process runs and has taken the arguments. Fails with TimedOut when it doesn't answer, and with
    // AlreadyExists when its windows are on another display: the user is logged in twice, and would see nothing here.
    static Result<std::unique_ptr<SingleInstance>> start(
        Arguments const&, Handler, Clock::duration patience = std::chrono::seconds { 5 });
    // From now on another process may be the one.
    ~SingleInstance();

private:
    SingleInstance(FileDescriptor lock, FileDescriptor socket, Handler);

    FileDescriptor m_lock;
    FileDescriptor m_socket;
    Thread m_listener;
};

}
