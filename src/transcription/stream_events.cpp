#include "src/transcription/stream_events.h"

namespace sorvek {

template<>
Type const& type_of<StreamTextEvent>()
{
    static constexpr Field fields[] = {
        field<&StreamTextEvent::committed>("committed", "", Field::Secret),
        field<&StreamTextEvent::tentative>("tentative", "", Field::Secret),
    };
    static constexpr Type type = record<StreamTextEvent>("StreamTextEvent",
        "Live transcription snapshot emitted to the overlay during a streaming run.\n"
        "`committed` is the append-only, flicker-free prefix; `tentative` is the\n"
        "volatile suffix the model may still rewrite.",
        fields);
    return type;
}

template<>
Type const& type_of<StreamPhase>()
{
    static constexpr EnumName names[] = {
        { "listening", StreamPhase::Listening,
            "Receiving audio or live text, or waiting for the stream to begin.\n"
            "The core never emits this phase: the pages begin in it, and the core\n"
            "emits only the transitions away from it." },
        { "working", StreamPhase::Working, "Finalizing or post-processing — show a spinner." },
    };
    static constexpr Type type = enumeration<StreamPhase>(
        "StreamPhase", "Phase of the streaming overlay card, emitted to drive its UI state.", names);
    return type;
}

template<>
Type const& type_of<StreamWorkKind>()
{
    static constexpr EnumName names[] = {
        { "transcribing", StreamWorkKind::Transcribing },
        { "polishing", StreamWorkKind::Polishing },
    };
    static constexpr Type type = enumeration<StreamWorkKind>(
        "StreamWorkKind", "Semantic kind of \"working\" phase, used to localize the spinner label.", names);
    return type;
}

template<>
Type const& type_of<StreamPhaseEvent>()
{
    static constexpr Field fields[] = {
        field<&StreamPhaseEvent::phase>("phase", ""),
        field<&StreamPhaseEvent::kind>("kind", "Present only when `phase` is `Working`.", Field::Omittable),
    };
    static constexpr Type type = record<StreamPhaseEvent>(
        "StreamPhaseEvent", "Emitted to switch the streaming overlay to a working spinner.", fields);
    return type;
}

}
