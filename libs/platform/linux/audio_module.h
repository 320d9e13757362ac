#pragma once
#include "libs/platform/audio.h"

// The one function that the program calls in the module sorvek-sound.so, found by its name. Always gives the same
// object, which is never destroyed.
extern "C" sorvek::AudioSystem* sorvek_audio_system();
