#pragma once
#include "libs/base/registration.h"

#include <functional>

typedef struct _GDBusConnection GDBusConnection;

namespace sorvek {

// Calls the function on the main thread with the user's session bus, or null where there is none. Undone, it never
// does.
Registration get_session_bus(std::function<void(GDBusConnection*)>);

}
