/*
 * Stamps each shortcut event with the time of the call and passes it, like the other messages, to
 * the coordinator's channel; a message the channel refuses is dropped with a warning.
 */
#include "src/transcription_coordinator.h"

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::transcription_coordinator";

void TranscriptionCoordinator::send_input(std::string binding_id, std::string shortcut, bool is_pressed,
    ShortcutActivation activation, Clock::duration hold_threshold, bool is_synthetic) const
{
    send(ShortcutInput { std::move(binding_id), std::move(shortcut), is_pressed, activation, hold_threshold,
        is_synthetic, Clock::now() });
}

void TranscriptionCoordinator::send(CoordinatorMessage message) const
{
    if (!m_messages.send(std::move(message)))
        log_warn(log_target, "Transcription coordinator channel closed");
}

}
