#include "src/dictation/cancel.h"

#include "libs/base/log.h"
#include "src/desktop/dictation_display.h"
#include "src/dictation/held_model.h"
#include "src/dictation/transcription_coordinator.h"
#include "src/recording/audio_recording_manager.h"
#include "src/shortcut/shortcut.h"
#include "src/transcription/transcription_manager.h"

namespace sorvek {

namespace {
    // A dictation records, as far as its keys say.
    std::atomic<bool> CANCEL_SHORTCUT_ARMED { false };

    void sync_cancel_shortcut(Shell& shell)
    {
        static std::mutex mutex;
        static bool CANCEL_SHORTCUT_REGISTERED = false;
        std::lock_guard const lock { mutex };
        // A cancel that meets a start is followed by that start's own wish: what counts is whether something records.
        auto const audio = shell.find<AudioRecordingManager>();
        bool const is_armed = CANCEL_SHORTCUT_ARMED && audio && audio->recording_active();
        if (is_armed == CANCEL_SHORTCUT_REGISTERED)
            return;
        auto const settings = load_settings(shell);
        auto const cancel = settings.bindings.find("cancel");
        if (cancel == settings.bindings.end())
            return;
        if (auto const done
            = is_armed ? register_binding(shell, cancel->second) : unregister_binding(shell, cancel->second))
            CANCEL_SHORTCUT_REGISTERED = is_armed;
        else
            log_error("tarvo_app_lib::shortcut", "Failed to {} cancel shortcut: {}",
                is_armed ? "register" : "unregister", done.error().full_text());
    }
}

void arm_cancel_shortcut(Shell& shell, bool is_recording)
{
    CANCEL_SHORTCUT_ARMED = is_recording;
    shell.spawn([&shell] { sync_cancel_shortcut(shell); });
}

void cancel_current_operation(Shell& shell)
{
    constexpr auto utils = "tarvo_app_lib::utils";
    log_info(utils, "Initiating operation cancellation...");
    CANCEL_SHORTCUT_ARMED = false;
    // A start that is opening its device may take 20 s to give way: no window and no key hook waits for that.
    std::move_only_function<void()> task = [&shell] {
        end_dictation(shell);
        auto const audio = shell.find<AudioRecordingManager>();
        auto const was_recording = audio && audio->cancel_recording();
        // At once: until the coordinator knows, it may begin the press that it remembers.
        if (auto const coordinator = shell.find<TranscriptionCoordinator>())
            coordinator->send(coordinator_message::Cancelled { was_recording });
        if (auto const held = shell.find<HeldModel>())
            held->release();
        if (auto const transcription = shell.find<TranscriptionManager>()) {
            transcription->cancel();
            transcription->unload_if_immediate("cancellation");
        }
        if (was_recording)
            end_dictation(shell); // That start may have shown its card meanwhile.
        // Where this runs on the shortcuts' own thread, it must not wait for that.
        shell.spawn([&shell] { sync_cancel_shortcut(shell); });
        log_info(utils, "Operation cancellation completed - returned to idle state");
    };
    if (!shell.spawn(std::move(task)))
        task(); // The microphone must not stay open.
}

}
