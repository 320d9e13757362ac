#include "libs/shell/gtk/session_bus.h"

#include "libs/shell/gtk/glib.h"

namespace sorvek {

using Function = std::function<void(GDBusConnection*)>;

void get_session_bus(Function function)
{
    auto const on_bus = [](GObject*, GAsyncResult* result, void* data) {
        std::unique_ptr<Function> const function { static_cast<Function*>(data) };
        GlibPtr<GDBusConnection> const bus { g_bus_get_finish(result, nullptr) };
        if (bus)
            g_dbus_connection_set_exit_on_close(bus.get(), FALSE);
        (*function)(bus.get());
    };
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, on_bus, new Function { std::move(function) });
}

}
