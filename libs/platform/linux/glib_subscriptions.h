#pragma once
// GLib's subscriptions, which end with the Registration that they give: their handlers, which get `data`, are never
// called afterwards. Keep them beside what `data` points to. One thread for all of it. For .cpp files.
//
//     m_theme = subscribe(gtk_settings_get_default(), "notify::gtk-theme-name", +on_theme, this);
#include "libs/base/registration.h"

#include <memory>

#include <gio/gio.h>

namespace sorvek {

inline std::shared_ptr<void> share(void* object) { return { g_object_ref(object), g_object_unref }; }

// An object's own signal.
template<typename Result, typename... Arguments>
Registration subscribe(void* object, char const* signal, Result (*handler)(Arguments...), void* data)
{
    auto const id = g_signal_connect(object, signal, G_CALLBACK(handler), data);
    return Registration { [object = share(object), id] { g_signal_handler_disconnect(object.get(), id); } };
}

// A signal on the bus. Null stands for any.
struct BusSignal {
    char const* service;
    char const* path;
    char const* interface;
    char const* name;
    char const* first_argument = nullptr;
};
inline Registration subscribe(GDBusConnection* bus, BusSignal const& signal, GDBusSignalCallback handler, void* data)
{
    auto const id = g_dbus_connection_signal_subscribe(bus, signal.service, signal.interface, signal.name, signal.path,
        signal.first_argument, G_DBUS_SIGNAL_FLAGS_NONE, handler, data, nullptr);
    return Registration { [bus = share(bus), id] {
        g_dbus_connection_signal_unsubscribe(G_DBUS_CONNECTION(bus.get()), id);
    } };
}

// Whether anybody has this name on the bus: one of the two is called soon, and both at each change.
inline Registration watch_bus_name(GDBusConnection* bus, char const* name, GBusNameAppearedCallback on_appeared,
    GBusNameVanishedCallback on_vanished, void* data)
{
    auto const id = g_bus_watch_name_on_connection(
        bus, name, G_BUS_NAME_WATCHER_FLAGS_NONE, on_appeared, on_vanished, data, nullptr);
    return Registration { [id] { g_bus_unwatch_name(id); } };
}

// For calls that are answered later: who is gone by then gets a failure as the answer, and must look at nothing else.
class PendingCalls {
public:
    PendingCalls() = default;
    PendingCalls(PendingCalls const&) = delete;
    PendingCalls& operator=(PendingCalls const&) = delete;
    ~PendingCalls()
    {
        g_cancellable_cancel(m_cancellable);
        g_object_unref(m_cancellable);
    }
    GCancellable* get() const { return m_cancellable; }

private:
    GCancellable* const m_cancellable = g_cancellable_new();
};

}
