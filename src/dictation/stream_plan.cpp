#include "src/dictation/stream_plan.h"

#include "src/settings/settings.h"

namespace sorvek {

StreamPlan choose_stream_plan(
    std::optional<ModelInfo> const& model, AppSettings const& settings, bool live_sessions_exist)
{
    auto const vad = [&](VadChoice wanted) { return settings.vad_enabled ? wanted : VadChoice::Off; };
    if (live_sessions_exist && model && model->supports_streaming)
        return { StreamPlan::Kind::Streaming, vad(VadChoice::Long) };
    auto const in_chunks = live_sessions_exist && settings.long_form_chunking;
    return { in_chunks ? StreamPlan::Kind::Chunked : StreamPlan::Kind::Plain, vad(VadChoice::Short) };
}

}
