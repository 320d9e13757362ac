#pragma once
// What GLib's C functions hand out, owned. For .cpp files: GTK's headers bring X11's macros with them.
#include <gio/gio.h>
#include <memory>
#include <string>

namespace sorvek {

struct GlibDeleter {
    void operator()(char* text) const { g_free(text); }
    void operator()(GError* error) const { g_error_free(error); }
    void operator()(GVariant* value) const { g_variant_unref(value); }
    void operator()(GBytes* bytes) const { g_bytes_unref(bytes); }
    void operator()(GDBusNodeInfo* node) const { g_dbus_node_info_unref(node); }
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
    std::string text() const { return m_error ? m_error->message : "unknown error"; }

private:
    GError* m_error = nullptr;
};

}
