#include "engine/api/records.h"
#include <limits>

namespace {

template<typename Record>
void initialise(Record* record)
{
    std::memset(record, 0, sizeof *record); // the padding too
    record->header = ostrel::header_of<Record>;
}

}

void ostrel_backend_init_params_init(ostrel_backend_init_params* record) { initialise(record); }
void ostrel_device_info_init(ostrel_device_info* record) { initialise(record); }
void ostrel_model_load_params_init(ostrel_model_load_params* record) { initialise(record); }
void ostrel_capabilities_init(ostrel_capabilities* record) { initialise(record); }
void ostrel_session_params_init(ostrel_session_params* record) { initialise(record); }

void ostrel_run_params_init(ostrel_run_params* record)
{
    initialise(record);
    record->timestamps = OSTREL_TIMESTAMPS_AUTO;
    record->spec_k_drafts = -1;
}

void ostrel_whisper_run_ext_init(ostrel_whisper_run_ext* record)
{
    initialise(record);
    record->condition_on_prev_tokens = 1;
    record->max_prev_context_tokens = -1;
    record->temperature_inc = 0.2f;
    record->compression_ratio_thold = 2.4f;
    record->logprob_thold = -1;
    record->no_speech_thold = 0.6f;
    record->max_initial_timestamp = 1;
}

void ostrel_stream_params_init(ostrel_stream_params* record) { initialise(record); }

void ostrel_parakeet_stream_ext_init(ostrel_parakeet_stream_ext* record)
{
    initialise(record);
    record->att_context_right = -1;
}

void ostrel_parakeet_buffered_stream_ext_init(ostrel_parakeet_buffered_stream_ext* record)
{
    initialise(record);
    record->left_ms = record->chunk_ms = record->right_ms = -1;
}

void ostrel_moonshine_streaming_stream_ext_init(ostrel_moonshine_streaming_stream_ext* record)
{
    initialise(record);
    record->min_decode_interval_ms = -1;
}

void ostrel_voxtral_realtime_stream_ext_init(ostrel_voxtral_realtime_stream_ext* record)
{
    initialise(record);
    record->num_delay_tokens = record->min_decode_interval_ms = -1;
}

void ostrel_segment_init(ostrel_segment* record)
{
    initialise(record);
    record->speaker_id = -1;
}

void ostrel_word_init(ostrel_word* record) { initialise(record); }

void ostrel_token_init(ostrel_token* record)
{
    initialise(record);
    record->p = std::numeric_limits<float>::quiet_NaN();
}

void ostrel_speaker_segment_init(ostrel_speaker_segment* record)
{
    initialise(record);
    record->speaker_id = -1;
    record->p = std::numeric_limits<float>::quiet_NaN();
}

void ostrel_timings_init(ostrel_timings* record) { initialise(record); }
void ostrel_stream_update_init(ostrel_stream_update* record) { initialise(record); }
void ostrel_stream_text_init(ostrel_stream_text* record) { initialise(record); }
void ostrel_vad_info_init(ostrel_vad_info* record) { initialise(record); }
void ostrel_vad_session_params_init(ostrel_vad_session_params* record) { initialise(record); }
void ostrel_vad_result_init(ostrel_vad_result* record) { initialise(record); }
void ostrel_vad_segment_init(ostrel_vad_segment* record) { initialise(record); }
void ostrel_langid_session_params_init(ostrel_langid_session_params* record) { initialise(record); }
void ostrel_langid_params_init(ostrel_langid_params* record) { initialise(record); }
void ostrel_langid_result_init(ostrel_langid_result* record) { initialise(record); }
void ostrel_langid_candidate_init(ostrel_langid_candidate* record) { initialise(record); }
