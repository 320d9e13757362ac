#include "libs/platform/linux/shortcuts/plasma_kill_window.h"

#include "libs/platform/linux/glib.h"

#include <iterator>

#include <fmt/format.h>

namespace sorvek {

namespace {
    constexpr auto service = "org.kde.kglobalaccel";
    constexpr auto path = "/kglobalaccel";
    constexpr auto interface = "org.kde.KGlobalAccel";
    constexpr char const* action[] { "kwin", "Kill Window", "KWin", "Kill Window" };
    constexpr guint32 is_present = 2;

    GVariant* id() { return g_variant_new_strv(action, std::size(action)); }

    void call(char const* method, GVariant* arguments)
    {
        GlibPtr<GDBusConnection> const bus { g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr) };
        if (!bus)
            return;
        constexpr int limit = 100; // in milliseconds
        GlibPtr<GVariant> const answer { g_dbus_connection_call_sync(bus.get(), service, path, interface, method,
            arguments, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, limit, nullptr, nullptr) };
    }
}

std::shared_ptr<void> PlasmaKillWindow::rest()
{
    std::lock_guard const lock { m_mutex };
    if (auto known = m_rest.lock())
        return known;
    // Without keys: the service then takes those that the user has for it.
    if (!m_last_will.write(fmt::format("dbus-send --session --type=method_call --dest={} {} {}.setShortcut "
                                       "'array:string:{}' array:int32:0 uint32:{}",
            service, path, interface, fmt::join(action, ","), is_present)))
        return nullptr;
    call("setInactive", g_variant_new("(@as)", id()));
    auto const wake = [self = shared_from_this()](void*) {
        std::lock_guard const lock { self->m_mutex };
        if (self->m_rest.expired()) // Else somebody wants it anew.
            call("setShortcut", g_variant_new("(@asaiu)", id(), nullptr, is_present));
    };
    std::shared_ptr<void> const given { this, wake };
    m_rest = given;
    return given;
}

}
