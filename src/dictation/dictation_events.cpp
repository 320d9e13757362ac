#include "src/dictation/dictation_events.h"

#include "libs/base/speech.h"

#include <algorithm>

namespace sorvek {

template<>
Type const& type_of<RecordingPhase>()
{
    static constexpr EnumName names[] = {
        { "started", RecordingPhase::Started, "Recording began." },
        { "locked", RecordingPhase::Locked,
            "The key came up before the hold threshold (or the binding toggles):\n"
            "recording stays on until the next press." },
        { "stopped", RecordingPhase::Stopped, "Recording ended; transcription follows." },
        { "cancelled", RecordingPhase::Cancelled, "The session was cancelled." },
    };
    static constexpr Type type = enumeration<RecordingPhase>(
        "RecordingPhase", "Recording phase events for windows that follow along (onboarding's Try it).", names);
    return type;
}

template<>
Type const& type_of<RecordingStateEvent>()
{
    static constexpr Field fields[] = { field<&RecordingStateEvent::phase>("phase", "") };
    static constexpr Type type = record<RecordingStateEvent>("RecordingStateEvent", "", fields);
    return type;
}

template<>
Type const& type_of<TranscriptionOutcome>()
{
    static constexpr EnumName names[] = {
        { "typed", TranscriptionOutcome::Typed, "The text was typed." },
        { "empty", TranscriptionOutcome::Empty, "Nothing was heard, so nothing was typed." },
        { "silent", TranscriptionOutcome::Silent, "The microphone sent only digital silence (e.g. muted)." },
        { "failed", TranscriptionOutcome::Failed, "Transcribing or pasting failed." },
    };
    static constexpr Type type
        = enumeration<TranscriptionOutcome>("TranscriptionOutcome", "How a dictation ended.", names);
    return type;
}

template<>
Type const& type_of<TranscriptionCompleteEvent>()
{
    using Event = TranscriptionCompleteEvent;
    static constexpr Field fields[] = {
        field<&Event::outcome>("outcome", ""),
        field<&Event::audio_seconds>("audio_seconds", ""),
        field<&Event::wait_seconds>("wait_seconds", ""),
    };
    static constexpr Type type = record<Event>("TranscriptionCompleteEvent",
        "Emitted when a dictation finishes (not on cancel); onboarding uses it to measure speed.", fields);
    return type;
}

void emit_transcription_complete(
    Shell& shell, TranscriptionOutcome outcome, std::uint64_t sample_count, Clock::time_point stopped_at)
{
    std::chrono::duration<double> const waited = std::max(Clock::now() - stopped_at, Clock::duration::zero());
    shell.emit(transcription_complete_event, { outcome, speech_seconds(sample_count), waited.count() });
}

}
