#pragma once
#include "libs/shell/events.h"

namespace sorvek {

// Live text, for the overlay.
struct StreamTextEvent {
    std::string committed; // only grows
    std::string tentative; // may still change
};
template<>
Type const& type_of<StreamTextEvent>();
inline constexpr Event<StreamTextEvent> stream_text_event { "stream-text-event" };

enum class StreamPhase {
    Listening, // Pages begin here; it is never sent.
    Working,
};
enum class StreamWorkKind { Transcribing, Polishing };
struct StreamPhaseEvent {
    StreamPhase phase = StreamPhase::Working;
    std::optional<StreamWorkKind> kind;
};
template<>
Type const& type_of<StreamPhase>();
template<>
Type const& type_of<StreamWorkKind>();
template<>
Type const& type_of<StreamPhaseEvent>();
inline constexpr Event<StreamPhaseEvent> stream_phase_event { "stream-phase-event" };

}
