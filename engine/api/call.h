#pragma once
#include "engine/failure.h"
#include <exception>
#include <new>

namespace ostrel {

// Remembers why the thread's last call failed, for ostrel_status_string().
void remember(Failure);

// Runs the body of a function of the interface: nothing may be thrown to the caller, who may not be written in C++.
template<typename Body>
ostrel_status call(Body const& body) noexcept
{
    Failure failure { OSTREL_OK };
    try {
        if (Result<> const result = body(); !result)
            failure = result.error();
    } catch (std::bad_alloc const&) {
        failure.status = OSTREL_OUT_OF_MEMORY;
    } catch (std::exception const&) {
        failure.status = OSTREL_INTERNAL_ERROR; // Its text may quote what was said.
    }
    auto const status = failure.status;
    remember(std::move(failure));
    return status;
}

}
