#pragma once
#include "libs/platform/input.h"

namespace sorvek {

// Reaches X11 applications only. Fails with Unavailable where the X server takes no keys from programs.
Result<std::shared_ptr<InputSimulator>> create_x11_input_simulator();

// Whether the simulator holds down the key with this code, or did so in the combination that it presses. Any thread.
bool is_simulated(std::uint8_t code);

}
