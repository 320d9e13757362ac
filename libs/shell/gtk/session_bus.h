#pragma once
#include <functional>

typedef struct _GDBusConnection GDBusConnection;

namespace sorvek {

// Calls the function on the main thread with the user's session bus, or null where there is none.
void get_session_bus(std::function<void(GDBusConnection*)>);

}
