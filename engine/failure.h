#pragma once
#include "engine/include/ostrel.h"
#include <expected>
#include <string>
#include <utility>

namespace ostrel {

// Why a call failed. The detail says more than the status's own text, and is shown to the user in its place. It never
// holds recognised text, a prompt or vocabulary.
struct Failure {
    ostrel_status status;
    std::string detail {};
};

template<typename T = void>
using Result = std::expected<T, Failure>;

inline std::unexpected<Failure> fail(ostrel_status status, std::string detail = {})
{
    return std::unexpected(Failure { status, std::move(detail) });
}

}
