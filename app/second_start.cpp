#include "app/second_start.h"

#include "libs/base/log.h"
#include "src/desktop/main_window.h"
#include "src/dictation/cancel.h"
#include "src/dictation/transcription_coordinator.h"
#include "src/start/cli.h"

#include <algorithm>

namespace sorvek {

static void toggle_dictation(Shell& shell, std::string binding_id)
{
    if (auto const coordinator = shell.find<TranscriptionCoordinator>())
        coordinator->send_toggle(std::move(binding_id));
    else
        log_warn("tarvo_app_lib::signal_handle", "TranscriptionCoordinator not initialized");
}

void handle_second_instance(Shell& shell, std::span<std::string const> arguments)
{
    auto const has = [&](std::string_view option) { return std::ranges::find(arguments, option) != arguments.end(); };
    if (has("--toggle-transcription"))
        toggle_dictation(shell, "transcribe");
    else if (has("--toggle-post-process"))
        toggle_dictation(shell, "transcribe_with_post_process");
    else if (has("--cancel"))
        cancel_current_operation(shell);
    else
        show_main_window(shell);
}

void handle_first_instance_toggle(Shell& shell, CliArgs const& args)
{
    if (args.toggle_transcription)
        toggle_dictation(shell, "transcribe");
    else if (args.toggle_post_process)
        toggle_dictation(shell, "transcribe_with_post_process");
}

}
