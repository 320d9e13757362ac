#include "libs/platform/linux/session.h"

#include "libs/base/log.h"

#include <string>

#include <gio/gio.h>

namespace sorvek {

namespace {

    constexpr auto log_target = "tarvo_app_lib::platform";
    constexpr auto login_service = "org.freedesktop.login1";
    constexpr auto session_interface = "org.freedesktop.login1.Session";

    struct Watch {
        GDBusConnection* bus = nullptr;
        std::vector<guint> subscriptions;
        std::function<void(SessionChange)> report;

        ~Watch()
        {
            for (auto const id : subscriptions)
                g_dbus_connection_signal_unsubscribe(bus, id);
            g_clear_object(&bus);
        }
        void subscribe(char const* path, char const* interface, char const* signal)
        {
            subscriptions.push_back(g_dbus_connection_signal_subscribe(bus, login_service, interface, signal, path,
                nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_signal, this, nullptr));
        }
        static void on_signal(GDBusConnection*, char const*, char const*, char const*, char const* signal,
            GVariant* values, gpointer watch)
        {
            auto const& report = static_cast<Watch*>(watch)->report;
            std::string_view const name = signal;
            gboolean is_on = false;
            if (name == "Lock") {
                report(SessionChange::Locked);
            } else if (name == "Unlock") {
                report(SessionChange::Unlocked);
            } else if (name == "PrepareForSleep") {
                g_variant_get(values, "(b)", &is_on);
                if (!is_on)
                    report(SessionChange::Resumed);
            } else if (name == "PropertiesChanged") {
                auto* const properties = g_variant_get_child_value(values, 1);
                if (g_variant_lookup(properties, "LockedHint", "b", &is_on))
                    report(is_on ? SessionChange::Locked : SessionChange::Unlocked);
                g_variant_unref(properties);
            }
        }
    };

    // The single value of the answer, as text.
    std::string ask(
        GDBusConnection* bus, char const* path, char const* interface, char const* method, GVariant* arguments)
    {
        constexpr int timeout_ms = 500;
        auto* const answer = g_dbus_connection_call_sync(bus, login_service, path, interface, method, arguments,
            nullptr, G_DBUS_CALL_FLAGS_NONE, timeout_ms, nullptr, nullptr);
        if (!answer)
            return {};
        auto* value = g_variant_get_child_value(answer, 0);
        if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
            auto* const inner = g_variant_get_variant(value);
            g_variant_unref(value);
            value = inner;
        }
        std::string text = g_variant_get_string(value, nullptr);
        g_variant_unref(value);
        g_variant_unref(answer);
        return text;
    }

}

Registration watch_session(GMainContext* context, std::function<void(SessionChange)> report)
{
    auto watch = std::make_unique<Watch>();
    watch->report = std::move(report);
    watch->bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    std::string path;
    if (watch->bus) {
        g_dbus_connection_set_exit_on_close(watch->bus, false); // By default the bus takes the program with it.
        // Signals come under the session's real name alone.
        auto const id = ask(watch->bus, "/org/freedesktop/login1/session/auto", "org.freedesktop.DBus.Properties",
            "Get", g_variant_new("(ss)", session_interface, "Id"));
        if (!id.empty()) {
            path = ask(watch->bus, "/org/freedesktop/login1", "org.freedesktop.login1.Manager", "GetSession",
                g_variant_new("(s)", id.c_str()));
        }
    }
    if (path.empty()) {
        log_debug(log_target, "There is no logind session: nothing will tell when the screen is locked");
        return {};
    }
    g_main_context_push_thread_default(context);
    watch->subscribe(path.c_str(), session_interface, nullptr);
    watch->subscribe(path.c_str(), "org.freedesktop.DBus.Properties", "PropertiesChanged");
    watch->subscribe("/org/freedesktop/login1", "org.freedesktop.login1.Manager", "PrepareForSleep");
    g_main_context_pop_thread_default(context);
    return Registration { [watch = std::move(watch)] {} };
}

}
