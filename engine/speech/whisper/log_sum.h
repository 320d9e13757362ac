#pragma once
#include <span>

namespace ostrel::whisper {

// log(sum(exp(x))), to 1e-6. The standard library's exp() would take as long as the network itself.
float log_sum(std::span<float const>);

}
