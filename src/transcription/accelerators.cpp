#include "src/transcription/accelerators.h"

#include "libs/shell/shell.h"
#include "src/transcription/loaded_model.h"

#include <fmt/ranges.h>

namespace sorvek {

static constexpr std::string_view log_target = "tarvo_app_lib::managers::transcription";

template<>
Type const& type_of<GpuDeviceOption>()
{
    static constexpr Field fields[] = {
        field<&GpuDeviceOption::id>("id", ""),
        field<&GpuDeviceOption::name>("name", ""),
        field<&GpuDeviceOption::total_vram_mb>("total_vram_mb", ""),
    };
    static constexpr Type type = record<GpuDeviceOption>("GpuDeviceOption", "", fields);
    return type;
}

template<>
Type const& type_of<AvailableAccelerators>()
{
    static constexpr Field fields[] = {
        field<&AvailableAccelerators::transcribe>("transcribe", ""),
        field<&AvailableAccelerators::gpu_devices>("gpu_devices", ""),
    };
    static constexpr Type type = record<AvailableAccelerators>("AvailableAccelerators", "", fields);
    return type;
}

void init_transcription_engine(EngineShared& engine)
{
    if (is_emulated_x64_on_arm64())
        log_warn(log_target,
            "Windows x64 build is running under emulation on an ARM64 host; disabling ostrel GPU acceleration and "
            "using "
            "CPU");
    auto const devices = list_compute_devices(engine);
    if (!devices) {
        log_warn(log_target,
            "ostrel compute devices are unavailable: compute devices could not be listed (see the log for why)");
        return;
    }
    std::vector<std::string> names;
    for (auto const& device : *devices)
        names.push_back(fmt::format("{} ({})", device.name, device.kind));
    log_info(log_target, "ostrel initialized with {} compute device(s): [{}]", devices->size(), fmt::join(names, ", "));
}

AvailableAccelerators compute_available_accelerators(EngineShared& engine)
{
    AvailableAccelerators available;
    available.transcribe = { "auto", "cpu", "gpu" };
    if (is_emulated_x64_on_arm64())
        available.transcribe = { "cpu" };
    for (auto const& device : list_compute_devices(engine).value_or(std::vector<DeviceInfo> {}))
        if (device.is_gpu())
            available.gpu_devices.push_back({ device.key, device.description.empty() ? device.name : device.description,
                device.memory_total >> 20 });
    return available;
}

void warm_compute_device_cache(Shell& shell) { init_transcription_engine(*shell.find<LoadedModel>()->engine().shared); }

}
