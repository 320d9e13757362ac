#pragma once
#include "libs/base/record.h"
#include "libs/shell/shell.h"

// Events that carry a described record:
//
//     emit_typed_event(shell, ReaderStatus { … });
//
// A payload names its event beside its declaration, and a row in src/commands/event_table.cpp gives it to the pages:
//
//     template<> constexpr std::string_view event_name<ReaderStatus> = "reader-status";
namespace sorvek {

template<typename Payload>
constexpr std::string_view event_name = {};

// To every page and listener. Any thread, also under locks.
template<typename Payload>
void emit_typed_event(Shell& shell, Payload const& payload)
{
    static_assert(!event_name<Payload>.empty(), "this type is no event: give it its event_name");
    shell.emit(event_name<Payload>, json_text(payload));
}

}
