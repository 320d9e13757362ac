#pragma once
#include "libs/base/clock.h"
#include "libs/shell/events.h"

namespace sorvek {

// Where a recording stands, for windows that follow along.
enum class RecordingPhase {
    Started,
    Locked, // stays on until the next press
    Stopped,
    Cancelled,
};
struct RecordingStateEvent {
    RecordingPhase phase {};
};
template<>
Type const& type_of<RecordingPhase>();
template<>
Type const& type_of<RecordingStateEvent>();
inline constexpr Event<> recording_ready { "recording-ready" }; // The microphone hears.
inline constexpr Event<RecordingStateEvent> recording_state_event { "recording-state-event" };

enum class TranscriptionOutcome {
    Typed,
    Empty,  // Nothing was heard.
    Silent, // The microphone sent only digital silence.
    Failed,
};
// A dictation is over, and wasn't cancelled.
struct TranscriptionCompleteEvent {
    TranscriptionOutcome outcome {};
    double audio_seconds = 0;
    double wait_seconds = 0; // from the end of the recording to this event
};
template<>
Type const& type_of<TranscriptionOutcome>();
template<>
Type const& type_of<TranscriptionCompleteEvent>();
inline constexpr Event<TranscriptionCompleteEvent> transcription_complete_event { "transcription-complete-event" };
// For a dictation of so many samples, whose recording was stopped then.
void emit_transcription_complete(
    Shell&, TranscriptionOutcome, std::uint64_t sample_count, Clock::time_point stopped_at);

}
