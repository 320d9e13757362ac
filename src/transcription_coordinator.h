#pragma once
#include "libs/base/channel.h"
#include "src/settings/settings.h"

#include <variant>

namespace sorvek {

// What the coordinator's thread is told.
struct ShortcutInput {
    std::string binding_id; // "transcribe" or "transcribe_with_post_process"
    std::string shortcut;
    bool is_pressed = false;
    ShortcutActivation activation {};
    Clock::duration hold_threshold {};
    bool is_synthetic = false; // No key was pressed: it comes from the command line.
    Clock::time_point timestamp;
};
struct OperationCancelled {
    bool was_recording = false;
};
struct ProcessingFinished { };
using CoordinatorMessage = std::variant<ShortcutInput, OperationCancelled, ProcessingFinished>;

// The way to the thread that decides when a dictation starts and stops. Any thread; never blocks.
class TranscriptionCoordinator {
public:
    explicit TranscriptionCoordinator(Sender<CoordinatorMessage> messages)
        : m_messages(std::move(messages))
    {
    }

    void send_input(std::string binding_id, std::string shortcut, bool is_pressed, ShortcutActivation,
        Clock::duration hold_threshold, bool is_synthetic) const;
    void send(CoordinatorMessage) const;

private:
    Sender<CoordinatorMessage> m_messages;
};

}
