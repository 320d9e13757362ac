#pragma once
#include "libs/base/error.h"

#include <functional>
#include <memory>
#include <stdexcept>
#include <stop_token>
#include <string>

#include <pthread.h>

namespace sorvek {

// A running thread, like std::jthread: its end asks the body to stop and waits for it.
//
//     auto watcher = start_thread("idle-watcher", [](std::stop_token stop) { … });
//     if (!watcher) return std::unexpected(watcher.error());
class [[nodiscard]] Thread {
public:
    Thread() = default;
    Thread(Thread&& other) noexcept;
    Thread& operator=(Thread&& other) noexcept;
    ~Thread();

    bool joinable() const { return m_joinable; }
    bool is_current() const { return m_joinable && pthread_equal(m_handle, pthread_self()); }
    void request_stop() { m_stop.request_stop(); }
    std::stop_token stop_token() const { return m_stop.get_token(); }
    void join();
    // Lets it go on alone: nobody asks it to stop any more. It must own all that it uses.
    void detach();

private:
    friend Result<Thread> start_thread(std::string, std::move_only_function<void(std::stop_token)>, std::size_t);
    pthread_t m_handle {};
    bool m_joinable = false;
    std::stop_source m_stop { std::nostopstate };
};

// A thread throws it when there is nothing left for it to do, which is no fault.
struct EndOfThread : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Every thread of the program starts here. An exception that leaves the body is logged with the thread's name and ends
// that thread alone. The system keeps 15 bytes of the name, cut in the middle; logs have all of it.
// `stack_size` 0 is the system's default. Fails with Unavailable when the system has no more threads to give.
Result<Thread> start_thread(
    std::string name, std::move_only_function<void(std::stop_token)> body, std::size_t stack_size = 0);

// Runs tasks on as many threads as there are tasks: one that blocks for hours never keeps another waiting.
// Threads without work end after a while.
class TaskPool {
public:
    explicit TaskPool(std::string name);
    // Waits for the tasks that run.
    ~TaskPool();
    // Any thread. Fails if no thread is free and the system gives no other; the task stays with the caller then.
    Result<> run(std::move_only_function<void()>&& task);

private:
    struct State;
    std::shared_ptr<State> m_state;
};

}
