#include "libs/shell/gtk/desktop_theme.h"

#include "libs/shell/gtk/glib.h"
#include "libs/shell/gtk/session_bus.h"

#include <utility>

#include <gtk/gtk.h>

namespace sorvek {

namespace {
    constexpr auto portal = "org.freedesktop.portal.Desktop";
    constexpr auto portal_path = "/org/freedesktop/portal/desktop";
    constexpr auto settings = "org.freedesktop.portal.Settings";
    constexpr auto group = "org.freedesktop.appearance";
    constexpr auto key = "color-scheme";

    bool gtk_theme_is_dark()
    {
        char* name = nullptr;
        gboolean prefers_dark = FALSE;
        g_object_get(gtk_settings_get_default(), "gtk-theme-name", &name, "gtk-application-prefer-dark-theme",
            &prefers_dark, nullptr);
        GlibPtr<char> const theme { name };
        return prefers_dark || (theme && g_str_has_suffix(theme.get(), "-dark"));
    }

    // The value is wrapped once or twice, depending on who tells it.
    unsigned scheme_of(GVariant* value)
    {
        GlibPtr<GVariant> inner { g_variant_ref(value) };
        while (g_variant_is_of_type(inner.get(), G_VARIANT_TYPE_VARIANT))
            inner.reset(g_variant_get_variant(inner.get()));
        return g_variant_is_of_type(inner.get(), G_VARIANT_TYPE_UINT32) ? g_variant_get_uint32(inner.get()) : 0;
    }
}

DesktopTheme::DesktopTheme(std::function<void()> on_change)
    : m_on_change(std::move(on_change))
    , m_gtk_is_dark(gtk_theme_is_dark())
    , m_is_dark(m_gtk_is_dark)
{
    get_session_bus([this](GDBusConnection* bus) {
        if (bus)
            follow_portal(bus);
    });
}

void DesktopTheme::set_scheme(unsigned scheme)
{
    constexpr unsigned dark = 1; // 2 is light, 0 no preference.
    auto const is_dark = scheme == 0 ? m_gtk_is_dark : scheme == dark;
    if (std::exchange(m_is_dark, is_dark) != is_dark)
        m_on_change();
}

void DesktopTheme::follow_portal(GDBusConnection* bus)
{
    auto const on_change
        = [](GDBusConnection*, char const*, char const*, char const*, char const*, GVariant* change, void* data) {
              GlibPtr<GVariant> const value { g_variant_get_child_value(change, 2) };
              static_cast<DesktopTheme*>(data)->set_scheme(scheme_of(value.get()));
          };
    auto const on_answer = [](GObject* bus, GAsyncResult* result, void* data) {
        GlibPtr<GVariant> const answer { g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr) };
        if (!answer)
            return; // There is no portal.
        GlibPtr<GVariant> const value { g_variant_get_child_value(answer.get(), 0) };
        static_cast<DesktopTheme*>(data)->set_scheme(scheme_of(value.get()));
    };
    g_dbus_connection_signal_subscribe(bus, portal, settings, "SettingChanged", portal_path, group,
        G_DBUS_SIGNAL_FLAGS_NONE, on_change, this, nullptr);
    g_dbus_connection_call(bus, portal, portal_path, settings, "Read", g_variant_new("(ss)", group, key),
        G_VARIANT_TYPE("(v)"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, on_answer, this);
}

}
