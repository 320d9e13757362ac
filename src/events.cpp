#include "src/events.h"

#include "src/dictation_events.h"
#include "src/managers/history_records.h"
#include "src/managers/transcription/transcription_records.h"
#include "src/notices.h"
#include "src/reader/reader_records.h"

namespace sorvek {

template<typename Payload>
static constexpr TypedEvent event { event_name<Payload>, &type_of<Payload> };

std::span<TypedEvent const> typed_events()
{
    static constexpr TypedEvent events[] = {
        event<HistoryUpdatePayload>,
        event<NoticesChanged>,
        event<ReaderStatus>,
        event<RecordingStateEvent>,
        event<StreamPhaseEvent>,
        event<StreamTextEvent>,
        event<TranscriptionCompleteEvent>,
        event<TranscriptionJob>,
        event<VoiceDownloadStatus>,
    };
    return events;
}

}
