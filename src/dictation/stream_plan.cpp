#include "src/dictation/stream_plan.h"

#include "src/settings/settings.h"

namespace sorvek {

StreamPlan choose_stream_plan(std::optional<ModelInfo> const& model, AppSettings const& settings)
{
    auto const vad = [&](VadChoice wanted) { return settings.vad_enabled ? wanted : VadChoice::Off; };
    if (model && model->supports_streaming)
        return { StreamPlan::Kind::Streaming, vad(VadChoice::Long) };
    return { settings.long_form_chunking ? StreamPlan::Kind::Chunked : StreamPlan::Kind::Plain, vad(VadChoice::Short) };
}

}
