/*
 * Runs the program's main thread and brings it to an orderly end. Other threads put functions and
 * events into a queue, which wakes the main loop through one epoll descriptor; turn() then runs
 * the queue and the timers that are due, until an exit code is set. Listeners, timers and endings
 * are undone through Registrations, which hold the shared State only weakly. The end comes either
 * through the destructor, which runs the endings and then destroys tasks and objects in a fixed
 * order, or through exit_now(), which runs the endings, flushes and leaves at once.
 */
#include "libs/shell/shell.h"

#include "libs/base/channel.h"
#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/base/thread.h"
#include "libs/platform/folders.h"
#include "libs/platform/settings_store.h"
#include "libs/shell/main_loop.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <map>
#include <optional>
#include <shared_mutex>
#include <thread>
#include <unordered_map>
#include <variant>
#include <vector>

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>
#include <unistd.h>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto log_target = "tarvo_app_lib";
    constexpr auto time_for_endings = 2s;

    // What the signal handler tells the shell that runs.
    volatile std::sig_atomic_t g_signal = 0;
    // -1 while no shell runs, which keeps note_signal() from writing anywhere.
    std::atomic<int> g_signal_wake = -1;

    void note_signal(int number)
    {
        // The handler may interrupt code between a failed call and its look at errno, and
        // eventfd_write() can change that.
        auto const saved = errno;
        // Set before the wake-up, so that the round it causes already sees the number.
        g_signal = number;
        if (auto const fd = g_signal_wake.load(); fd >= 0)
            eventfd_write(fd, 1);
        errno = saved;
    }

    void handle_signals(void (*handler)(int))
    {
        struct sigaction action = {};
        action.sa_handler = handler;
        action.sa_flags = SA_RESTART;
        for (auto const number : { SIGTERM, SIGINT })
            sigaction(number, &action, nullptr);
        // The terminal was closed. With `nohup` the user wants the program to go on.
        struct sigaction present { };
        if (sigaction(SIGHUP, nullptr, &present) == 0 && present.sa_handler != SIG_IGN)
            sigaction(SIGHUP, &action, nullptr);
    }

    // Begins the program anew as this process was begun: the system keeps the first arguments and environment, without
    // what the program itself has set since.
    void start_anew()
    {
        auto const program = executable_folder() / "sorvek"; // The link to it names the old one after an update.
        auto arguments = read_file("/proc/self/cmdline").value_or("");
        auto environment = read_file("/proc/self/environ").value_or("");
        // Splits text in which each word ends with a null: "a", null, "bc", null has words at 0
        // and 2 and ends at 5. The pointers lead into `text`, which must therefore outlive them.
        auto const words = [](std::string& text) {
            std::vector<char*> words;
            for (std::size_t begin = 0; begin < text.size(); begin += std::strlen(&text[begin]) + 1)
                words.push_back(&text[begin]);
            words.push_back(nullptr);
            return words;
        };
        // Returns only if it fails, and then the caller goes on to end the process. Both arrays
        // are temporaries that last until the call is over.
        execve(program.c_str(), words(arguments).data(), words(environment).data());
    }

    // Runs what somebody handed in: its exception must not end the others' thread.
    void run_guarded(std::string_view what, auto&& function)
    {
        try {
            function();
        } catch (std::exception const& exception) {
            log_error(log_target, "Exception in {}: {}", what, exception.what());
        } catch (...) {
            log_error(log_target, "Exception in {}", what);
        }
    }

    // A function that can be taken back while others still hold it.
    template<typename... Arguments>
    struct Handler {
        // Empty for watchers, who get every event.
        std::string event;
        std::move_only_function<void(Arguments...)> function;
        // Atomic because deliver() reads it without the lock while another thread may be undoing
        // the registration.
        std::atomic<bool> undone = false;
    };
    // A list is never changed once it is shared: adding and removing replace it with a copy.
    // Whoever holds the old one can walk it without the lock.
    template<typename H>
    using Handlers = std::shared_ptr<std::vector<std::shared_ptr<H>> const>;
}

void PlainMainLoop::run(int work, std::move_only_function<bool()> turn)
{
    // Waits before the first turn, which is fine because anything queued earlier has already made
    // `work` readable. A signal can also end poll(), and an extra turn does no harm.
    do {
        pollfd wait { .fd = work, .events = POLLIN, .revents = 0 };
        poll(&wait, 1, -1);
    } while (turn());
}

// Shared, because the thread that runs the endings may outlive the Shell if they take too long.
struct Shell::State {
    using Listener = Handler<std::string const&>;
    using Watcher = Handler<ShellEvent const&>;
    using Task = std::move_only_function<void()>;
    using TimerKey = std::pair<Clock::time_point, std::uint64_t>;

    FileDescriptor wake { eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK) };
    // This clock also counts the time the machine sleeps, so a deadline that passes meanwhile is
    // due on waking.
    FileDescriptor alarm { timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC | TFD_NONBLOCK) };
    // Readable when `wake` or `alarm` is, so a MainLoop has to watch a single descriptor.
    FileDescriptor work { epoll_create1(EPOLL_CLOEXEC) };

    mutable std::shared_mutex objects_mutex;
    std::unordered_map<std::type_index, std::shared_ptr<void>> objects;
    // The map has no order of its own, so this records in which order the objects came, for
    // destroying them in reverse.
    std::vector<std::type_index> objects_in_order;

    // Guards all that follows. Nothing that others handed in is called or destroyed under it.
    std::mutex mutex;
    std::vector<std::variant<Task, ShellEvent>> queue;
    // Sorted by deadline, then by the running number, so timers with the same deadline stay
    // distinct and run in the order they were set.
    std::map<TimerKey, Task> timers;
    std::uint64_t last_timer = 0;
    Handlers<Listener> listeners = std::make_shared<std::vector<std::shared_ptr<Listener>>>();
    Handlers<Watcher> watchers = std::make_shared<std::vector<std::shared_ptr<Watcher>>>();
    // Run from the back, the latest first. The pointers let a Registration find its own entry
    // again.
    std::vector<std::shared_ptr<Task>> endings;
    // The first code that is set stays; once it is there, turn() ends the loop.
    std::optional<int> exit_code;
    bool closed = false;
    std::unique_ptr<TaskPool> pool = std::make_unique<TaskPool>("shell-task");

    std::atomic<bool> exiting = false;
    std::atomic<bool> restarts = false;
    // Lets exit_now() recognise a call that comes from one of the endings.
    std::atomic<std::thread::id> ending_thread;

    State()
    {
        for (auto const fd : { wake.get(), alarm.get() }) {
            // Level-triggered: each descriptor stays readable until it has been read, so no
            // wake-up is lost if a round comes late.
            epoll_event event { .events = EPOLLIN, .data = {} };
            epoll_ctl(work.get(), EPOLL_CTL_ADD, fd, &event);
        }
    }

    void enqueue(std::variant<Task, ShellEvent> item)
    {
        std::unique_lock lock { mutex };
        if (closed) {
            lock.unlock(); // `item` is destroyed without the lock: whoever waits for it learns that nobody will answer.
            return;
        }
        queue.push_back(std::move(item));
        // Only the first item has to wake the loop. Later ones join a queue that the coming round
        // takes as a whole.
        if (queue.size() == 1)
            eventfd_write(wake.get(), 1);
    }

    void set_alarm()
    {
        // The caller holds `mutex`. With no timers the value stays zero, which switches the alarm
        // off.
        itimerspec when {};
        if (!timers.empty()) {
            // A zero would switch the alarm off.
            auto const at = std::max<std::int64_t>(timers.begin()->first.first.time_since_epoch().count(), 1);
            // Nanoseconds split in two: 2'500'000'000 becomes 2 s and 500'000'000 ns. A time
            // already past makes the alarm go off at once.
            when.it_value = { .tv_sec = at / 1'000'000'000, .tv_nsec = at % 1'000'000'000 };
        }
        timerfd_settime(alarm.get(), TFD_TIMER_ABSTIME, &when, nullptr);
    }

    // One round of the main thread: what was queued when it began, then the timers that are due.
    bool turn()
    {
        eventfd_t ignored;
        // Must come before the queue is taken: an item added in between then wakes the loop once
        // more, whereas reading afterwards could swallow its wake-up.
        eventfd_read(wake.get(), &ignored);
        std::unique_lock lock { mutex };
        // What these items queue in turn waits for the next round, so the loop gets its chance in
        // between.
        auto items = std::exchange(queue, {});
        lock.unlock();
        for (auto& item : items) {
            // The exchange destroys the function, and what it captured, right after its call
            // instead of at the end of the round.
            if (auto* const task = std::get_if<Task>(&item))
                run_guarded("a function on the main thread", [&] { std::exchange(*task, nullptr)(); });
            else
                deliver(std::get<ShellEvent>(item));
        }
        run_timers();
        lock.lock();
        // A signal ends the program as shells report it: SIGTERM, 15, gives 143. A code that was
        // requested earlier takes precedence.
        if (g_signal != 0 && !exit_code)
            exit_code = 128 + g_signal;
        return !exit_code;
    }

    void deliver(ShellEvent const& event)
    {
        std::unique_lock lock { mutex };
        // Both lists are held as they are now, so a handler may add or remove others while they
        // are being walked. Those added take part from the next event on, and those undone are
        // skipped by their flag.
        auto const watching = watchers;
        auto const listening = listeners;
        lock.unlock();
        for (auto const& watcher : *watching)
            if (!watcher->undone)
                run_guarded(event.name, [&] { watcher->function(event); });
        // Events for a single window go to the watchers only; listeners hear those without one.
        if (!event.window.empty())
            return;
        for (auto const& listener : *listening)
            if (listener->event == event.name && !listener->undone)
                run_guarded(event.name, [&] { listener->function(event.json); });
    }

    void run_timers()
    {
        std::uint64_t ignored;
        // The descriptor does not block, so this fails while the alarm has not gone off. A
        // successful read also makes it unreadable again.
        if (read(alarm.get(), &ignored, sizeof(ignored)) < 0)
            return; // None is due.
        // Taken once, so timers that keep setting new ones for later cannot hold the loop here.
        auto const now = Clock::now();
        std::unique_lock lock { mutex };
        while (!timers.empty() && timers.begin()->first.first <= now) {
            // Taken out of the map first, so its function can run without the lock and may set or
            // undo timers itself.
            auto task = timers.extract(timers.begin());
            lock.unlock();
            run_guarded("a timer", [&] { task.mapped()(); });
            // Destroys the function while the lock is still free.
            task = {};
            lock.lock();
        }
        // Needed even if nothing ran, for example after the earliest timer was undone: the alarm
        // went off once and must now be set for the next one.
        set_alarm();
    }

    template<typename H>
    static Registration add(std::shared_ptr<State> const& state, Handlers<H> State::*list, std::shared_ptr<H> handler)
    {
        std::lock_guard const lock { state->mutex };
        auto& handlers = (*state).*list;
        // The longer list is a copy, so deliveries that are under way keep the one they began
        // with.
        auto longer = std::make_shared<std::vector<std::shared_ptr<H>>>(*handlers);
        longer->push_back(handler);
        handlers = std::move(longer);
        return Registration { [weak = std::weak_ptr { state }, list, handler = std::move(handler)] {
            // Comes first, so that a delivery holding an older list skips this handler as well. A
            // call that has already begun is not waited for.
            handler->undone = true;
            auto const state = weak.lock();
            if (!state)
                return;
            Handlers<H> old; // Destroyed without the lock.
            std::lock_guard const lock { state->mutex };
            auto& handlers = (*state).*list;
            auto shorter = std::make_shared<std::vector<std::shared_ptr<H>>>(*handlers);
            std::erase(*shorter, handler);
            old = std::exchange(handlers, std::move(shorter));
        } };
    }

    void run_endings()
    {
        ending_thread = std::this_thread::get_id();
        for (;;) {
            std::unique_lock lock { mutex };
            // Looked up anew each time, so an ending may add or undo others.
            if (endings.empty())
                return;
            auto const ending = std::move(endings.back());
            endings.pop_back();
            lock.unlock();
            run_guarded("an orderly end", [&] { (*ending)(); });
        }
    }

    // False if they still run when their time is over.
    static bool end_in_time(std::shared_ptr<State> const& state)
    {
        auto [done, pending] = make_reply<bool>();
        // A thread of its own makes the time limit possible. It holds `state`, which therefore
        // lives until the last ending returns, however late that is.
        auto thread = start_thread("shell-end", [state, done = std::move(done)](std::stop_token) mutable {
            state->run_endings();
            done(true);
        });
        if (!thread) {
            // Without a thread the endings run here, with no limit on their time.
            state->run_endings();
            return true;
        }
        // Not joined, since an ending that hangs would hold up the caller for good.
        thread->detach();
        return pending.wait(Clock::in(time_for_endings)).has_value();
    }
};

Shell::Shell()
    : m_state(std::make_shared<State>())
{
}

Shell::~Shell()
{
    // Must precede closing: the endings can still post and spawn.
    if (!State::end_in_time(m_state))
        log_warn(log_target, "Some parts of the program took too long to end");
    std::unique_lock lock { m_state->mutex };
    // Under the same lock as the emptying, so nothing can slip into the queue afterwards.
    m_state->closed = true;
    auto queue = std::exchange(m_state->queue, {});
    auto timers = std::exchange(m_state->timers, {});
    // From now on spawn() finds no pool. Like the queue and the timers, it is only taken out here
    // and destroyed without the lock, because its tasks may call the shell.
    auto pool = std::exchange(m_state->pool, nullptr);
    lock.unlock();
    // First what tasks may wait for, then the tasks, then the objects that they use.
    queue.clear();
    timers.clear();
    pool.reset();
    while (!m_state->objects_in_order.empty()) {
        std::shared_ptr<void> object; // Destroyed without the lock: it may look for others.
        std::lock_guard const objects_lock { m_state->objects_mutex };
        // The latest goes first: if B was managed after A, B's destructor can still find A.
        object = std::move(m_state->objects[m_state->objects_in_order.back()]);
        m_state->objects.erase(m_state->objects_in_order.back());
        m_state->objects_in_order.pop_back();
    }
}

int Shell::run(std::move_only_function<void()> setup)
{
    PlainMainLoop loop;
    return run(loop, std::move(setup));
}

int Shell::run(MainLoop& loop, std::move_only_function<void()> setup)
{
    g_signal = 0;
    // Set before the handlers are installed, so that the first signal can already wake the loop.
    g_signal_wake = m_state->wake.get();
    handle_signals(note_signal);
    setup();
    // Frees what the function captured before the loop starts, not when the program ends.
    setup = nullptr;
    loop.run(m_state->work.get(), [this] { return m_state->turn(); });
    // The descriptor closes with the State, so the handler must no longer write to it.
    g_signal_wake = -1;
    std::lock_guard const lock { m_state->mutex };
    // Clearing the code lets a later run() start without it.
    return std::exchange(m_state->exit_code, std::nullopt).value_or(0);
}

bool Shell::manage_as(std::type_index type, std::shared_ptr<void> object)
{
    std::lock_guard const lock { m_state->objects_mutex };
    // The first object of a type stays; a second one is refused and not remembered.
    if (!m_state->objects.try_emplace(type, std::move(object)).second)
        return false;
    m_state->objects_in_order.push_back(type);
    return true;
}

std::shared_ptr<void> Shell::find_as(std::type_index type) const
{
    // Shared, so lookups do not hold up one another. The pointer that is returned keeps the object
    // alive even after the shell has dropped it.
    std::shared_lock const lock { m_state->objects_mutex };
    auto const found = m_state->objects.find(type);
    return found == m_state->objects.end() ? nullptr : found->second;
}

void Shell::emit(std::string_view event, std::string json) { emit_to({}, event, std::move(json)); }

void Shell::emit_to(std::string_view window, std::string_view event, std::string json)
{
    m_state->enqueue(ShellEvent { std::string { event }, std::move(json), std::string { window } });
}

Registration Shell::listen(std::string event, std::move_only_function<void(std::string const& json)> function)
{
    auto listener = std::make_shared<State::Listener>(std::move(event), std::move(function));
    return State::add(m_state, &State::listeners, std::move(listener));
}

Registration Shell::watch_events(std::move_only_function<void(ShellEvent const&)> function)
{
    auto watcher = std::make_shared<State::Watcher>(std::string {}, std::move(function));
    return State::add(m_state, &State::watchers, std::move(watcher));
}

void Shell::post_to_main(std::move_only_function<void()> function) { m_state->enqueue(std::move(function)); }

Registration Shell::after(Clock::duration delay, std::move_only_function<void()> function)
{
    auto const deadline = Clock::in(delay);
    std::lock_guard const lock { m_state->mutex };
    // The number also identifies the timer when it is undone.
    State::TimerKey const key { deadline, ++m_state->last_timer };
    if (!m_state->closed) {
        m_state->timers.emplace(key, std::move(function));
        // The alarm only needs changing if this timer is now the earliest; otherwise it already
        // goes off in time.
        if (m_state->timers.begin()->first == key)
            m_state->set_alarm();
    }
    return Registration { [weak = std::weak_ptr { m_state }, key] {
        if (auto const state = weak.lock()) {
            std::unique_lock lock { state->mutex };
            // Finds nothing if the timer has run or is just running. The function is destroyed
            // after the unlocking, and the alarm stays as it was, costing at most one empty round.
            auto const task = state->timers.extract(key);
            lock.unlock();
        }
    } };
}

bool Shell::spawn(std::move_only_function<void()>&& task)
{
    // With the lock, so that the pool's end, which waits for all tasks, never falls to who begins one.
    std::unique_lock lock { m_state->mutex };
    // The program is ending: the task is not run, and the caller is not told of a failure.
    if (!m_state->pool)
        return true;
    auto const started = m_state->pool->run(std::move(task));
    lock.unlock();
    if (!started)
        log_error(log_target, "Failed to start a task: {}", started.error().full_text());
    return started.has_value();
}

Registration Shell::at_end(std::move_only_function<void()> function)
{
    auto ending = std::make_shared<State::Task>(std::move(function));
    std::lock_guard const lock { m_state->mutex };
    m_state->endings.push_back(ending);
    return Registration { [weak = std::weak_ptr { m_state }, ending = std::move(ending)] {
        if (auto const state = weak.lock()) {
            std::lock_guard const lock { state->mutex };
            // Has no effect on an ending that has already been taken out to run.
            std::erase(state->endings, ending);
        }
    } };
}

void Shell::request_exit(int code)
{
    {
        std::lock_guard const lock { m_state->mutex };
        if (!m_state->exit_code)
            m_state->exit_code = code;
    }
    // The queue may be empty, so the loop needs this wake-up to notice the code.
    eventfd_write(m_state->wake.get(), 1);
}

void Shell::request_restart()
{
    // Only remembered here; exit_now() is what acts on it. It is set first, so whoever sees the
    // exit code also sees this.
    m_state->restarts = true;
    request_exit(0);
}

void Shell::exit_now(int code)
{
    // The first caller runs the endings. Any other thread stops below, and an ending that calls
    // this itself goes on to the exit, as it would otherwise wait for itself.
    if (!m_state->exiting.exchange(true)) {
        if (!State::end_in_time(m_state))
            log_warn(log_target, "Some parts of the program took too long to end");
    } else if (m_state->ending_thread.load() != std::this_thread::get_id()) {
        // pause() returns after each handled signal, hence the loop.
        for (;;) // Another thread ends the program.
            pause();
    }
    if (auto const store = find<SettingsStore>())
        store->flush();
    handle_signals(SIG_DFL); // A reader of our output that has stalled must not keep us alive.
    flush_log();
    // _exit() does not flush the C streams, so it is done by hand.
    std::fflush(nullptr);
    if (m_state->restarts)
        start_anew();
    // Skips the destructors of static objects, which other threads may still be using. After a
    // restart was requested, this is reached only if the new program could not be started.
    _exit(code);
}

}
