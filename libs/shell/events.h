#pragma once
#include "libs/base/record.h"
#include "libs/shell/shell.h"

// What the program tells its pages:
//
//     inline constexpr Event<std::string> model_deleted { "model-deleted" };     // beside what it carries
//     …
//     shell.emit(model_deleted, id);
//
// A row in src/commands/event_table.cpp gives it to the pages, which hear it by `events.modelDeleted.listen(…)`.
namespace sorvek {

template<typename Payload = std::monostate> // Nothing: the pages get null.
struct Event {
    std::string_view name;
};

template<typename Payload>
void Shell::emit(Event<Payload> const& event, std::type_identity_t<Payload> const& payload)
{
    emit(event.name, json_text(payload));
}

template<typename Payload>
void Shell::emit_to(std::string_view window, Event<Payload> const& event, std::type_identity_t<Payload> const& payload)
{
    emit_to(window, event.name, json_text(payload));
}

}
