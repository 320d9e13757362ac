#include "src/dictation/actions.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "src/delivery/paste.h"
#include "src/desktop/overlay.h"
#include "src/dictation/cancel.h"
#include "src/dictation/dictation.h"
#include "src/dictation/held_model.h"
#include "src/dictation/stream_plan.h"
#include "src/dictation/transcription_coordinator.h"
#include "src/models/model_manager.h"
#include "src/reader/reader.h"
#include "src/recording/audio_feedback.h"
#include "src/transcription/transcription_manager.h"

#include <map>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::actions";

    // False: nothing could transcribe the recording, and the user knows.
    bool check_model(Shell& shell, TranscriptionManager& transcription, bool is_loading)
    {
        if (transcription.engine().loaded_model())
            return true;
        auto const models = shell.find<ModelManager>();
        auto const selected = models ? models->selected_model() : std::string {};
        if (selected.empty()) {
            log_warn(log_target, "Not starting recording: no model is selected");
            tell_user(shell, { NoticeCode::NoModelSelected, NoticeLevel::Error, NoticeSource::Dictation, {} });
            return false;
        }
        auto const path = models->get_model_path(selected);
        if (path)
            return true;
        log_warn(log_target, "Not starting recording: no model can transcribe it ({})", path.error().full_text());
        if (!is_loading) // Else the load tells the user.
            transcription.report_model_load_failure(selected, path.error());
        return false;
    }

    // Tells the user, by sound and by card, that they may speak, and keeps the loudspeakers quiet meanwhile.
    void await_microphone_ready(Shell& shell, AudioRecordingManager& audio, AudioRecordingManager::Started& started)
    {
        auto const is_current
            = [&] { return audio.recording_active() && audio.recording_generation() == started.generation; };
        if (!started.first_samples.wait()) {
            log_debug(log_target, "Microphone readiness wait ended without receiving samples");
            return;
        }
        if (!is_current()) {
            log_debug(log_target, "Microphone became ready for an inactive recording");
            return;
        }
        log_debug(log_target, "Microphone is receiving samples; recording is ready");
        if (overlay_enabled())
            shell.emit_to("recording_overlay", "recording-ready", "null");
        auto const settings = load_settings(shell);
        if (settings.audio_feedback && is_current())
            if (auto const sound = resolve_feedback_sound_path(settings.sound_theme, FeedbackSound::Start))
                play_sound(shell, *sound);
        if (is_current())
            audio.mute_system_output(started.generation);
    }

    class TranscribeAction : public ShortcutAction {
    public:
        explicit TranscribeAction(bool post_process)
            : m_post_process(post_process)
        {
        }

        void start(Shell& shell, std::string_view binding_id, std::string_view) override
        {
            log_debug(log_target, "TranscribeAction::start called for binding: {}", binding_id);
            auto const begin = Clock::now();
            auto const transcription = shell.find<TranscriptionManager>();
            auto const audio = shell.find<AudioRecordingManager>();
            if (!transcription || !audio)
                return;

            // Model and detector load while the device opens and the user begins to speak.
            shell.manage(std::make_shared<HeldModel>());
            shell.find<HeldModel>()->hold(transcription->keep_loaded());
            auto const is_loading = transcription->initiate_model_load(true);
            shell.spawn([audio] {
                if (auto const loaded = audio->preload_vad(); !loaded)
                    log_debug(log_target, "VAD pre-load failed: {}", loaded.error().full_text());
            });
            if (!check_model(shell, *transcription, is_loading)) {
                shell.find<HeldModel>()->release();
                return;
            }

            auto const settings = load_settings(shell);
            auto const models = shell.find<ModelManager>();
            auto const plan = choose_stream_plan(
                models ? models->get_model_info(models->selected_model()) : std::nullopt, settings);
            auto const shows_live_text
                = settings.overlay_style == OverlayStyle::Live && plan.kind == StreamPlan::Kind::Streaming;
            auto const session
                = begin_dictation(shell, shows_live_text ? DictationState::Streaming : DictationState::Recording);
            if (plan.kind == StreamPlan::Kind::Plain)
                transcription->cancel_live_session();
            else
                transcription->start_stream(); // The microphone's first sound is a word.

            pause_reader_for_dictation(shell);
            auto started = audio->try_start_recording(std::string { binding_id }, plan.vad,
                [weak = std::weak_ptr { shell.find<TranscriptionCoordinator>() }] {
                    if (auto const coordinator = weak.lock())
                        coordinator->send(coordinator_message::MicrophoneFailed {});
                });
            if (started) {
                shell.spawn([&shell, audio, started = std::move(*started)]() mutable {
                    await_microphone_ready(shell, *audio, started);
                });
                arm_cancel_shortcut(shell, true);
            } else {
                log_debug(log_target, "Failed to start recording: {}", started.error().message);
                transcription->cancel_live_session();
                shell.find<HeldModel>()->release();
                end_dictation(shell, session, microphone_notice(started.error()));
            }
            log_debug(log_target, "TranscribeAction::start completed in {}", duration_text(Clock::now() - begin));
        }

        void stop(Shell& shell, std::string_view binding_id, std::string_view) override
        {
            auto const transcription = shell.find<TranscriptionManager>();
            auto const audio = shell.find<AudioRecordingManager>();
            if (!transcription || !audio)
                return;
            // From here on the next dictation waits for the end of this one, however that comes.
            TranscriptionSessionGuard session { shell, transcription };
            audio->begin_stop();
            arm_cancel_shortcut(shell, false);
            Dictation dictation {
                .binding_id = std::string { binding_id },
                .session = current_dictation(),
                .stopped_at = Clock::now(),
                .cancel_generation = audio->cancel_generation(),
                .cancelled = audio->cancelled(),
                .live_session = transcription->live_session(),
                .post_process = m_post_process,
            };
            dictation.live_overlay = load_settings(shell).overlay_style == OverlayStyle::Live && dictation.live_session
                && dictation.live_session->shows_live_text();
            log_debug(log_target, "TranscribeAction::stop called for binding: {}", binding_id);
            if (auto const held = shell.find<HeldModel>())
                held->release(); // The session holds it now.

            prepare_paste(shell);
            show_work(shell, dictation, StreamWorkKind::Transcribing);
            std::move_only_function<void()> task = [&shell, dictation, session = std::move(session)]() mutable {
                run_transcription_task(shell, dictation, std::move(session));
            };
            if (!shell.spawn(std::move(task)))
                task(); // The microphone must not stay open.
            audio->restore_system_output();
            auto const settings = load_settings(shell);
            if (settings.audio_feedback)
                if (auto const sound = resolve_feedback_sound_path(settings.sound_theme, FeedbackSound::Stop))
                    shell.spawn([&shell, sound = *sound] { play_sound(shell, sound); });
            log_debug(log_target, "TranscribeAction::stop completed in {}",
                duration_text(Clock::now() - dictation.stopped_at));
        }

    private:
        bool m_post_process;
    };

    class CancelAction : public ShortcutAction {
        void start(Shell& shell, std::string_view, std::string_view) override { cancel_current_operation(shell); }
        void stop(Shell&, std::string_view, std::string_view) override { }
    };

    class TestAction : public ShortcutAction {
        void start(Shell&, std::string_view binding_id, std::string_view shortcut) override
        {
            log_info(log_target, "Shortcut ID '{}': Started - {} (App: Sorvek)", binding_id, shortcut);
        }
        void stop(Shell&, std::string_view binding_id, std::string_view shortcut) override
        {
            log_info(log_target, "Shortcut ID '{}': Stopped - {} (App: Sorvek)", binding_id, shortcut);
        }
    };
}

std::shared_ptr<ShortcutAction> find_shortcut_action(std::string_view binding_id)
{
    static std::map<std::string, std::shared_ptr<ShortcutAction>, std::less<>> const ACTION_MAP {
        { "transcribe", std::make_shared<TranscribeAction>(false) },
        { "transcribe_with_post_process", std::make_shared<TranscribeAction>(true) },
        { "cancel", std::make_shared<CancelAction>() },
        { "test", std::make_shared<TestAction>() },
    };
    auto const action = ACTION_MAP.find(binding_id);
    return action == ACTION_MAP.end() ? nullptr : action->second;
}

}
