#pragma once
#include "libs/shell/events.h"

namespace sorvek {

// All events that pages can listen to.
struct EventRow {
    template<typename Payload>
    constexpr EventRow(Event<Payload> const& event)
        : name(event.name)
        , payload(&type_of<Payload>)
    {
    }
    std::string_view name;
    Type const& (*payload)();
};
std::span<EventRow const> event_table();

}
