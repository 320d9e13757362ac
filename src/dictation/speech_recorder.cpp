#include "src/dictation/speech_recorder.h"

#include "libs/base/log.h"
#include "libs/base/speech.h"
#include "libs/base/text.h"
#include "libs/platform/focused_application.h"
#include "src/dictation/dictation_events.h"
#include "src/reader/reader.h"
#include "src/recording/audio_feedback.h"
#include "src/settings/settings.h"

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::actions";
    // Engines make nothing of shorter audio.
    constexpr std::size_t short_recording = speech_rate;
    constexpr std::size_t padded_length = 20000;

    Speech collect(Shell& shell, Recording& recording, std::stop_token const& cancelled)
    {
        auto const started_at = Clock::now();
        Speech speech;
        if (auto const find = shell.find<FindFocusedApplication>()) {
            auto [answer, app_name] = make_reply<std::string>();
            speech.app_name = std::move(app_name);
            shell.spawn([find, answer = std::move(answer)]() mutable {
                if (auto focused = (*find)())
                    answer(std::move(focused->name));
            });
        }
        auto recorded = recording.finish(cancelled);
        auto& samples = recorded.samples;
        log_debug(log_target, "Recording stopped and samples retrieved in {}, sample count: {}",
            duration_text(Clock::now() - started_at), samples.size());
        speech.is_silent = recorded.is_silent;
        speech.failure = std::move(recorded.failure);
        speech.recorded_length = samples.size();
        if (samples.empty())
            return speech;
        if (samples.size() < short_recording)
            samples.resize(padded_length);
        speech.samples = std::make_shared<std::vector<float> const>(std::move(samples));
        return speech;
    }
}

SpeechRecorder::SpeechRecorder(Shell& shell, std::shared_ptr<AudioRecordingManager> audio, std::stop_token cancelled)
    : m_shell(shell)
    , m_audio(std::move(audio))
    , m_cancelled(std::move(cancelled))
{
}

recorder::Result<> SpeechRecorder::listen(
    VadChoice vad, AudioRecordingManager::SamplesCallback on_samples, std::function<void()> on_failure)
{
    pause_reader_for_dictation(m_shell); // The microphone would hear it.
    auto recording = m_audio->record(vad, std::move(on_samples), std::move(on_failure));
    if (!recording)
        return std::unexpected(std::move(recording.error()));
    m_recording = std::move(*recording);
    return {};
}

void SpeechRecorder::invite()
{
    auto task = [&shell = m_shell, audio = m_audio, recording = m_recording, has_spoken = m_has_spoken.get_token()] {
        if (!recording->first_samples.wait(Clock::never, has_spoken)) {
            log_debug(log_target, "Microphone readiness wait ended without receiving samples");
            return;
        }
        log_debug(log_target, "Microphone is receiving samples; recording is ready");
        if (load_settings(shell).overlay_style != OverlayStyle::None)
            shell.emit_to("recording_overlay", recording_ready);
        if (!has_spoken.stop_requested())
            play_feedback(shell, FeedbackSound::Start);
        audio->mute_system_output(has_spoken);
    };
    m_shell.spawn(std::move(task));
}

void SpeechRecorder::end()
{
    m_has_spoken.request_stop();
    if (m_speech || !m_recording)
        return;
    m_recording->announce_end();
    m_audio->restore_system_output();
    auto [answer, speech] = make_reply<Speech>();
    m_speech = std::move(speech);
    std::move_only_function<void()> task
        = [&shell = m_shell, recording = m_recording, cancelled = m_cancelled, answer = std::move(answer)]() mutable {
              answer(collect(shell, *recording, cancelled));
          };
    if (!m_shell.spawn(std::move(task)))
        task(); // The microphone must not stay open.
}

void SpeechRecorder::discard()
{
    m_has_spoken.request_stop();
    if (m_speech || !m_recording)
        return;
    m_audio->restore_system_output();
    m_recording->discard();
}

}
