#pragma once
#include "libs/base/record.h"

namespace sorvek {

class Shell;
struct EngineShared;

// Whether this is a program for x86 that an ARM machine emulates: graphics drivers fail there. No system that we run on
// does that.
constexpr bool is_emulated_x64_on_arm64() { return false; }

// What speech models can run on, for pages.
struct GpuDeviceOption {
    std::string id; // AppSettings::transcribe_gpu_device
    std::string name;
    std::uint64_t total_vram_mb = 0;
};
struct AvailableAccelerators {
    std::vector<std::string> transcribe;
    std::vector<GpuDeviceOption> gpu_devices;
};
template<>
Type const& type_of<GpuDeviceOption>();
template<>
Type const& type_of<AvailableAccelerators>();

// Both ask the engine for its compute devices. The first one to do so blocks for the life of a worker process.
void init_transcription_engine(EngineShared&); // Writes the devices into the log.
AvailableAccelerators compute_available_accelerators(EngineShared&);

// For a thread of its own at the start of the desktop: the settings page then has its devices at once.
void warm_compute_device_cache(Shell&);

}
