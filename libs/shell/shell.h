#pragma once
#include "libs/base/clock.h"
#include "libs/base/registration.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <typeindex>
#include <typeinfo>

namespace sorvek {

class MainLoop;
template<typename Payload>
struct Event;

// An event on its way to pages and listeners.
struct ShellEvent {
    std::string name;
    std::string json;   // the payload
    std::string window; // Empty: every window's page, and the listeners.
};

// What holds the program together: the objects that live as long as it does, the main thread, events, and the end.
//
//     Shell shell;
//     int const code = shell.run([&] {
//         shell.manage(std::make_shared<ModelManager>(shell));
//         shell.spawn([&] { shell.find<ModelManager>()->scan(); shell.emit(models_updated); });
//     });
//     shell.exit_now(code);
//
// Any thread may call any member unless it says otherwise. Registrations may outlive the shell.
class Shell {
public:
    // The thread that makes the shell is its main thread.
    Shell();
    // Runs what at_end() registered, if nothing did yet, and waits for the tasks of spawn(). Programs end with
    // exit_now() instead; tests end here.
    ~Shell();
    Shell(Shell const&) = delete;
    Shell& operator=(Shell const&) = delete;

    // Calls `setup` on the main thread, then serves that thread's queue until request_exit(), SIGTERM, SIGINT or
    // SIGHUP. Returns the exit code: a signal gives 128 + its number. Main thread.
    int run(std::move_only_function<void()> setup);
    int run(MainLoop&, std::move_only_function<void()> setup);

    // Keeps an object for the program's life. False: the type is already there, the new value is dropped.
    template<class T>
    bool manage(std::shared_ptr<T> object)
    {
        return manage_as(typeid(T), std::move(object));
    }
    // Empty when not managed: a normal answer.
    template<class T>
    std::shared_ptr<T> find() const
    {
        return std::static_pointer_cast<T>(find_as(typeid(T)));
    }

    // To every page and listener. Only queues: allowed under locks. Events and posted functions keep the order in which
    // one thread sent them. See events.h.
    template<typename Payload>
    void emit(Event<Payload> const&, std::type_identity_t<Payload> const& = {});
    // To one window's page alone.
    template<typename Payload>
    void emit_to(std::string_view window, Event<Payload> const&, std::type_identity_t<Payload> const& = {});
    // The same for what is JSON already, and for the names that pages send.
    void emit(std::string_view event, std::string json);
    void emit_to(std::string_view window, std::string_view event, std::string json);
    // Runs on the main thread. Undone on the main thread, it never runs again; undone elsewhere, it may be running.
    Registration listen(std::string event, std::move_only_function<void(std::string const& json)>);
    // Gets every event, also those for one window, in order and before the listeners: for what carries them to pages.
    Registration watch_events(std::move_only_function<void(ShellEvent const&)>);

    // Runs it on the main thread. In order, never blocks.
    void post_to_main(std::move_only_function<void()>);
    // Runs it once on the main thread, `delay` from now. Undone as listen().
    Registration after(Clock::duration delay, std::move_only_function<void()>);
    // Runs it on a thread of the growing pool: it may block for hours. False if the system gives no thread for it: a
    // task that must not be lost is still with the caller, who runs it in place. At the end of the shell it is dropped.
    bool spawn(std::move_only_function<void()>&&);

    // Runs at every orderly end, last first, 2 s for all, on a thread of its own: it must not wait for the main thread.
    Registration at_end(std::move_only_function<void()>);
    // Ends the main loop. The first code counts.
    void request_exit(int code);
    // The same, and the program begins anew in its place, with the arguments and the environment of its start.
    void request_restart();
    // at_end, store, log, streams, then _exit: no destructors under live threads.
    [[noreturn]] void exit_now(int code);

private:
    bool manage_as(std::type_index, std::shared_ptr<void>);
    std::shared_ptr<void> find_as(std::type_index) const;

    struct State;
    std::shared_ptr<State> m_state;
};

}
