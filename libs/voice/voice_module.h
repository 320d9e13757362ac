#pragma once
#include "libs/voice/voice.h"

// What the program calls in the module sorvek-voice.so, found by name.
extern "C" {
void sorvek_speak_plainly(std::string const& text, sorvek::PlainVoice, float stretch, sorvek::Result<sorvek::Sound>&);
void sorvek_load_voice_models(std::filesystem::path const& folder, sorvek::VoiceFormat const&, int threads,
    sorvek::Result<std::unique_ptr<sorvek::VoiceModels>>&);
}
