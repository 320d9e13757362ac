#pragma once
#include "libs/base/channel.h"
#include "libs/base/registration.h"
#include "libs/base/thread.h"
#include "libs/key_hook/hotkey_registry.h"

namespace sorvek {

// Hotkeys that work in whichever application the user is.
//
//     auto manager = HotkeyManager::start(std::move(keyboard));
//     auto record = (*manager)->add(*parse_hotkey("ctrl+super"), [](bool is_pressed) { … });
//
// One thread hears the keys and calls the handlers. It never waits for anything else, and sleeps while no key is
// pressed. Any thread may call any member; on that one thread a call is carried out in place.
class HotkeyManager {
public:
    // Must be quick, and never wait for the main thread: that may be waiting for an add().
    using Handler = std::function<void(bool is_pressed)>;

    static Result<std::unique_ptr<HotkeyManager>> start(std::unique_ptr<Keyboard>);
    ~HotkeyManager();

    // Holds until the registration is gone, which must not outlive the manager. Fails if the hotkey is taken here. One
    // that another program has taken works all the same; the log says so.
    Result<Registration> add(Hotkey const&, Handler);

    // Carries out something between two events of the keys, and waits for it.
    Result<> run(std::function<Result<>()> const&);

private:
    using Request = std::move_only_function<void()>;

    HotkeyManager(std::unique_ptr<Keyboard>, Sender<Request>);
    void listen(std::stop_token const&, Receiver<Request>);
    void handle(KeyInput const&);
    void report(std::vector<HotkeyEvent> const&);

    std::unique_ptr<Keyboard> const m_keyboard;
    Sender<Request> const m_requests;
    // The thread's own.
    KeyTracker m_tracker;
    HotkeyRegistry m_registry;
    std::map<HotkeyId, Handler> m_handlers;
    std::vector<Hotkey> m_shared; // those that the log has told of

    Thread m_thread;
};

}
