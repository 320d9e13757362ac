#include "engine/devices.h"
#include <atomic>
#include <fmt/format.h>
#include <fstream>
#include <mutex>
#include <unistd.h>

namespace ostrel {

namespace {

    std::string processor_name()
    {
        std::ifstream file("/proc/cpuinfo");
        for (std::string line; std::getline(file, line);)
            if (line.starts_with("model name"))
                if (auto const colon = line.find(": "); colon != std::string::npos)
                    return line.substr(colon + 2);
        return "";
    }

    std::once_flag g_once;
    std::atomic<bool> g_found;
    std::vector<ostrel_device> g_devices; // written once, before g_found

}

void find_devices(bool cpu_only)
{
    std::call_once(g_once, [&] {
        auto const memory
            = static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<std::uint64_t>(sysconf(_SC_PAGE_SIZE));
        g_devices.push_back({ "CPU", processor_name(), "cpu", "", "", memory, OSTREL_DEVICE_CPU, OSTREL_BACKEND_CPU });
        if (auto const megabytes = test_gpu_memory(); megabytes && !cpu_only)
            g_devices.push_back({ "Vulkan0", "Test GPU", "vulkan", "0000:01:00.0",
                "00000000-0000-4000-8000-000000000001", *megabytes << 20, OSTREL_DEVICE_GPU, OSTREL_BACKEND_VULKAN });
        g_found = true;
    });
}

std::vector<ostrel_device> const& devices()
{
    static std::vector<ostrel_device> const none;
    return g_found ? g_devices : none;
}

Place place_of(ostrel_device const& device) { return device.type == OSTREL_DEVICE_CPU ? Place::Cpu : Place::Gpu; }

Result<ostrel_device const*> choose_device(ostrel_device const* wanted, std::uint32_t backend_code)
{
    if (wanted)
        return wanted;
    if (devices().empty())
        return fail(OSTREL_BACKEND_ERROR);
    if (backend_code == OSTREL_BACKEND_AUTO)
        return &devices().back(); // GPUs come after the CPU.
    // Nothing here needs more of an accelerated CPU than the CPU.
    auto const code = backend_code == OSTREL_BACKEND_CPU_ACCEL ? std::uint32_t { OSTREL_BACKEND_CPU } : backend_code;
    for (auto const& device : devices())
        if (device.backend_code == code)
            return &device;
    return fail(OSTREL_BACKEND_ERROR, "no device of the wanted kind was found");
}

}
