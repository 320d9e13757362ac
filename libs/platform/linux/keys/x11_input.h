#pragma once
#include "libs/platform/input.h"

namespace sorvek {

// Reaches X11 windows, and in a Wayland session the others too, where the desktop allows it. Those take chords but no
// typed text. Fails with Unavailable where the X server takes no keys from programs.
Result<std::shared_ptr<InputSimulator>> create_x11_input_simulator();

// Whether the simulator itself pressed or released the key with this code at that time, which is the X server's. Any
// thread.
bool is_simulated(std::uint8_t code, std::uint32_t time);

}
