#pragma once
#include <cstdint>
#include <string>

namespace ostrel {

// Gives a line to the callback of ostrel_log_set(). Any thread may call it. Never log what was said or is to be
// favoured.
void log(int32_t level, std::string const& text);

void set_log_callback(void (*callback)(int32_t level, char const* text, void* user), void* user);

}
