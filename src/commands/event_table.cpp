#include "src/commands/event_table.h"

#include "libs/shell/windows.h"
#include "src/commands/application.h"
#include "src/commands/secure_input.h"
#include "src/desktop/notices.h"
#include "src/desktop/overlay.h"
#include "src/dictation/dictation_events.h"
#include "src/history/history_records.h"
#include "src/models/download_progress.h"
#include "src/models/model_events.h"
#include "src/reader/reader_records.h"
#include "src/settings/setting_events.h"
#include "src/shortcut/key_recording.h"
#include "src/start/logging.h"
#include "src/transcription/stream_events.h"
#include "src/transcription/transcription_job.h"

namespace sorvek {

std::span<EventRow const> event_table()
{
    static constexpr EventRow events[] = {
        check_for_updates,
        files_dropped,
        files_entered,
        files_left,
        hide_overlay,
        history_update_payload,
        log_line,
        mic_level,
        model_deleted,
        model_download_cancelled,
        model_download_complete,
        model_download_failed,
        model_download_progress,
        model_state_changed,
        model_verification_completed,
        model_verification_started,
        models_updated,
        notices_changed,
        overlay_notice,
        reader_status,
        recording_ready,
        recording_state_event,
        secure_input_changed,
        settings_changed,
        settings_write_outcome,
        show_overlay,
        stream_phase_event,
        stream_text_event,
        tarvo_keys_event,
        theme_changed,
        transcription_complete_event,
        transcription_job,
        voice_download_status,
    };
    return events;
}

}
