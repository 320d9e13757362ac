#pragma once
#include "src/transcription/transcription_records.h"

namespace sorvek {

struct EngineShared;

// Whether this is a program for x86 that an ARM machine emulates: graphics drivers fail there. No system that we run on
// does that.
constexpr bool is_emulated_x64_on_arm64() { return false; }

// Both ask the engine for its compute devices. The first one to do so blocks for the life of a worker process.
void init_transcription_engine(EngineShared&); // Writes the devices into the log.
AvailableAccelerators compute_available_accelerators(EngineShared&);

// For a thread of its own at the start of the desktop: the settings page then has its devices at once.
void warm_compute_device_cache(Shell&);

}
