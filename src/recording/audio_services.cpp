#include "src/recording/audio_recording_manager.h"

namespace sorvek {

AudioServices system_audio_services()
{
    return {
        .microphones = recorder::default_capture_backend(),
        .loudspeakers = &system_output_mute(),
        .create_vad_backend = create_vad_backend,
    };
}

}
