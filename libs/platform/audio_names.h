#pragma once
#include <string_view>

namespace sorvek {

// What messages about sound call the parts of this system.
struct AudioNames {
    std::string_view backend;            // "PulseAudio"
    std::string_view id_prefix;          // of device ids: "pulse"
    std::string_view service;            // "the sound server", for the middle of a sentence
    std::string_view microphone_privacy; // where the user lets programs hear the microphone, and what must be on there
};
extern AudioNames const audio_names;

}
