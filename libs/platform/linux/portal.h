#pragma once
// The portal that desktops offer programs on the session bus. For .cpp files.
#include "libs/platform/linux/glib.h"

#include <algorithm>

#include <fmt/format.h>

namespace sorvek {

inline constexpr auto portal_service = "org.freedesktop.portal.Desktop";
inline constexpr auto portal_path = "/org/freedesktop/portal/desktop";

// It answers by a signal of an object that the caller names, with the option "handle_token". This is its path.
inline std::string portal_request_path(GDBusConnection* bus, std::string_view token)
{
    std::string sender = g_dbus_connection_get_unique_name(bus) + 1; // without the ":"
    std::ranges::replace(sender, '.', '_');
    return fmt::format("{}/request/{}/{}", portal_path, sender, token);
}

}
