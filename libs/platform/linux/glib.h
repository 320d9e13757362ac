#pragma once
// What GLib's C functions hand out, owned. For .cpp files.
#include <memory>
#include <string>

#include <gio/gio.h>

namespace sorvek {

struct GlibDeleter {
    void operator()(char* text) const { g_free(text); }
    void operator()(GError* error) const { g_error_free(error); }
    void operator()(GVariant* value) const { g_variant_unref(value); }
    void operator()(GBytes* bytes) const { g_bytes_unref(bytes); }
    void operator()(GDBusNodeInfo* node) const { g_dbus_node_info_unref(node); }
    void operator()(GMainContext* context) const { g_main_context_unref(context); }
    void operator()(void* object) const { g_object_unref(object); }
};
template<typename T>
using GlibPtr = std::unique_ptr<T, GlibDeleter>;

// For the many functions that end with a GError**: `function(…, error.out())`, then error.text().
class GlibError {
public:
    GError** out() { return &m_error; }
    ~GlibError() { g_clear_error(&m_error); }
    explicit operator bool() const { return m_error; }
    bool is_cancelled() const { return g_error_matches(m_error, G_IO_ERROR, G_IO_ERROR_CANCELLED); }
    std::string text() const { return m_error ? m_error->message : "unknown error"; }

private:
    GError* m_error = nullptr;
};

// A connection of one's own to a bus, beside the one that all of the program share. Blocks. Null if nobody is there.
inline constexpr auto bus_client = static_cast<GDBusConnectionFlags>(
    G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
inline GlibPtr<GDBusConnection> connect_to_bus(char const* address)
{
    return GlibPtr<GDBusConnection> { g_dbus_connection_new_for_address_sync(
        address, bus_client, nullptr, nullptr, nullptr) };
}

}
