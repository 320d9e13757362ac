#pragma once
#include "libs/base/registration.h"

#include <functional>

#include <glib.h>

namespace sorvek {

enum class SessionChange {
    Locked, // perhaps twice in a row, like the next
    Unlocked,
    Resumed, // The machine has slept.
};

// Tells what happens to the user's session, on the thread that turns this context. Systems without logind tell nothing.
// Asks for a few milliseconds where the session is; undo it on the context's thread.
Registration watch_session(GMainContext*, std::function<void(SessionChange)>);

}
