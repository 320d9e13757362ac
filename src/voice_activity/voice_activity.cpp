#include "src/voice_activity/voice_activity.h"

#include "libs/base/log.h"
#include "libs/platform/folders.h"
#include "src/settings/settings.h"
#include "src/voice_activity/lite_vad.h"
#include "src/voice_activity/silero_vad.h"

namespace sorvek {

std::unique_ptr<FrameVad> create_vad_backend(VadBackend backend)
{
    if (backend == VadBackend::Silero) {
        auto silero = SileroVad::load(resource_folder() / "resources/models/silero-vad-v6.2-F32.gguf");
        if (silero)
            return std::move(*silero);
        log_warn("tarvo_app_lib::audio_toolkit::vad",
            "Failed to create SileroVad: {}; listening with the lightweight detector instead",
            silero.error().full_text());
    }
    return std::make_unique<LiteVad>();
}

}
