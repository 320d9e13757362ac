#pragma once
#include "src/models/model_info.h"
#include "src/recording/audio_recording_manager.h"

namespace sorvek {

struct AppSettings;

// How a dictation's text is made, and what its recording leaves out.
struct StreamPlan {
    enum class Kind {
        Plain,     // from the whole recording, once it has ended
        Streaming, // live, while the user speaks
        Chunked,   // piece by piece while the user speaks, shown at the end
    } kind
        = Kind::Plain;
    VadChoice vad = VadChoice::Off;
    bool operator==(StreamPlan const&) const = default;
};
StreamPlan choose_stream_plan(std::optional<ModelInfo> const&, AppSettings const&);

}
