#include "src/commands/event_table.h"

#include "src/desktop/notices.h"
#include "src/dictation/dictation_events.h"
#include "src/history/history_records.h"
#include "src/reader/reader_records.h"
#include "src/transcription/stream_events.h"
#include "src/transcription/transcription_job.h"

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
