#pragma once
#include "libs/shell/events.h"

namespace sorvek {

// All events that carry a record, by name.
struct TypedEvent {
    std::string_view name;
    Type const& (*payload)();
};
std::span<TypedEvent const> typed_events();

}
