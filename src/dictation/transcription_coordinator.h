#pragma once
#include "libs/base/channel.h"
#include "libs/base/thread.h"
#include "libs/shell/shell.h"
#include "src/dictation/coordinator_state.h"

#include <atomic>

namespace sorvek {

class ShortcutAction;

// Managed by the shell from the start on. Any thread sends; nothing of it waits.
class TranscriptionCoordinator {
public:
    explicit TranscriptionCoordinator(Sender<CoordinatorMessage> sender)
        : m_sender(std::move(sender))
    {
    }
    ~TranscriptionCoordinator() { m_sender.reset(); } // On which the thread ends, and is waited for.
    void send_input(std::string binding_id, std::string shortcut, bool pressed, ShortcutActivation,
        Clock::duration hold_threshold, bool synthetic);
    // One press that needs no release: from the command line or a second start.
    void send_toggle(std::string binding_id);
    void send(CoordinatorMessage);

    // Dictations whose text is still being made.
    std::atomic<int> sessions = 0;
    // The user spoke meanwhile, and nobody has heard it. Whoever carries the text to its end tells them then: before,
    // its success would sweep the notice away.
    std::atomic<bool> missed_words = false;

private:
    friend Result<> start_coordinator(Shell&, std::function<std::shared_ptr<ShortcutAction>(std::string_view)>);
    std::optional<Sender<CoordinatorMessage>> m_sender;
    Thread m_thread;
};

// Starts the thread that carries out the decisions with the bindings' actions. `find_action` is for tests.
Result<> start_coordinator(Shell&, std::function<std::shared_ptr<ShortcutAction>(std::string_view)> find_action = {});

}
