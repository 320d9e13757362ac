#pragma once
#include "engine/failure.h"
#include "engine/test_rules.h"
#include <cstdint>
#include <string>
#include <vector>

// What a model can run on.
struct ostrel_device {
    std::string name;
    std::string description;
    std::string backend;
    std::string id;   // empty: none
    std::string uuid; // empty: none
    std::uint64_t memory_total;
    std::int32_t type;
    std::uint32_t backend_code;
};

namespace ostrel {

// Looks for devices. Only the first call of the process does, and the list stays as it is from then on.
void find_devices(bool cpu_only);
// Empty before they were looked for.
std::vector<ostrel_device> const& devices();

// For test rules: everything but a CPU counts as a GPU.
Place place_of(ostrel_device const&);

// The device to run a model on: the given one, or the best that fits a backend's code.
Result<ostrel_device const*> choose_device(ostrel_device const* wanted, std::uint32_t backend_code);

}
