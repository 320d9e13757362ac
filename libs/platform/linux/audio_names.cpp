#include "libs/platform/audio_names.h"

namespace sorvek {

constinit AudioNames const audio_names {
    .backend = "PulseAudio",
    .id_prefix = "pulse",
    .service = "the sound server",
    .microphone_privacy = "Settings > Privacy > Microphone must be on",
};

}
