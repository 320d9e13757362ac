#pragma once
#include "src/shortcut/shortcut_records.h"
#include "src/shortcut/shortcut_rules.h"
#include "src/shortcut/tarvo_keys.h"

namespace sorvek {

// Keeps the program's shortcuts in force, with whichever `keyboard_implementation` the user has chosen. The shell
// manages one. What changes for a moment only (see is_momentary) may come from any thread but that of a shortcut's own
// listener; the rest is for the main thread. A call may wait some milliseconds for the key hook.
class ShortcutKeeper {
public:
    explicit ShortcutKeeper(Shell&);
    ~ShortcutKeeper();
    // Makes it when first asked for.
    static std::shared_ptr<ShortcutKeeper> of(Shell&);

    // Puts all stored shortcuts in force. Fails when nothing could hear them. Later calls end a suspension.
    Result<> start(ShortcutListener);
    // See register_binding() and unregister_binding().
    Result<> put_in_force(ShortcutBinding const&);
    Result<> give_back(ShortcutBinding const&);

    // What the settings choose, as it is on this desktop.
    Hearer hearer() const;
    // Hands all shortcuts over, and stores the choice. If the new way can't be had, the old one stays.
    Result<ImplementationChangeResult> change_implementation(KeyboardImplementation);

    // Takes the lasting shortcuts out of force until resume(), or until the screen locks, or no key was pressed for so
    // long. `on_key` gets each key meanwhile, on a thread of its own.
    void suspend(std::function<void(KeyEvent const&)> on_key = {}, Clock::duration limit = std::chrono::minutes { 1 });
    // Puts in force what the settings say by now.
    void resume();
    // Whether suspend() has got a function for the keys.
    bool tells_keys() const;
    bool hears_keys() const { return m_hook != nullptr; }

private:
    struct Suspension;

    Hearer hearer(KeyboardImplementation) const;
    Result<> open(Hearer);
    ShortcutImplementation* implementation(Hearer) const; // Null: none, or not open.
    // Calls on_failure(binding, error) for those that can't be had.
    void put_all_in_force(AppSettings const&, auto const& on_failure);
    void await_silence();

    Shell& m_shell;
    ShortcutListener m_listener; // Empty before the start.
    std::unique_ptr<TarvoKeysState> m_hook;
    std::unique_ptr<ShortcutImplementation> m_desktop;

    std::mutex m_mutex;                                 // Held for each change, and for the whole of a handover.
    std::map<std::string, ShortcutBinding> m_momentary; // those in force, by id
    std::unique_ptr<Suspension> m_suspension;
};

}
