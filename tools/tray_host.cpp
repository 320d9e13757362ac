// The part of a desktop's panel that tray icons look for: takes their registrations and says that somebody shows them.
// Draws nothing. Tests read an item's icon and menu from the session bus with gdbus.
#include <gio/gio.h>
#include <set>
#include <string>

namespace {

// Serves the watcher object on the session bus and keeps one shared set of registered items. A
// registration call adds to the set and watches the caller's bus name; when that name disappears,
// its entries go and a signal tells listeners. Property reads are answered from the same set.
// Every callback runs from the main loop started in main, so the set needs no lock.
constexpr auto interface_xml = R"(<node><interface name="org.kde.StatusNotifierWatcher">
    <method name="RegisterStatusNotifierItem"><arg type="s" direction="in"/></method>
    <method name="RegisterStatusNotifierHost"><arg type="s" direction="in"/></method>
    <property name="RegisteredStatusNotifierItems" type="as" access="read"/>
    <property name="IsStatusNotifierHostRegistered" type="b" access="read"/>
    <property name="ProtocolVersion" type="i" access="read"/>
    <signal name="StatusNotifierItemRegistered"><arg type="s"/></signal>
    <signal name="StatusNotifierItemUnregistered"><arg type="s"/></signal>
    <signal name="StatusNotifierHostRegistered"/>
</interface></node>)";
constexpr auto path = "/StatusNotifierWatcher", name = "org.kde.StatusNotifierWatcher";

// Sorted order matters: entries of one bus name sit next to each other, which the removal loop
// relies on.
std::set<std::string> items; // "bus name/object path", as panels list them

void announce(GDBusConnection* bus, char const* signal, std::string const& item)
{
    // The null destination broadcasts the signal to all listeners.
    g_dbus_connection_emit_signal(bus, nullptr, path, name, signal, g_variant_new("(s)", item.c_str()), nullptr);
}

void on_call(GDBusConnection* bus, char const* sender, char const*, char const*, char const* method,
    GVariant* arguments, GDBusMethodInvocation* call, void*)
{
    if (g_str_equal(method, "RegisterStatusNotifierItem")) {
        char const* service;
        g_variant_get(arguments, "(&s)", &service);
        // An item names its bus name, or only the path of its object.
        auto const item
            = *service == '/' ? std::string(sender) + service : std::string(service) + "/StatusNotifierItem";
        // Registering the same item again emits no second signal.
        if (items.insert(item).second)
            announce(bus, "StatusNotifierItemRegistered", item);
        g_bus_watch_name_on_connection(
            bus, item.substr(0, item.find('/')).c_str(), G_BUS_NAME_WATCHER_FLAGS_NONE, nullptr,
            [](GDBusConnection* bus, char const* gone, void*) {
                // The trailing slash keeps ":1.4" from also matching ":1.42/Tray".
                for (auto it = items.lower_bound(std::string(gone) + "/");
                     it != items.end() && it->starts_with(std::string(gone) + "/");) {
                    // Announce before erasing, as the signal reads the string that erase destroys.
                    announce(bus, "StatusNotifierItemUnregistered", *it);
                    it = items.erase(it);
                }
            },
            nullptr, nullptr);
    }
    // Host registrations come straight here and get the same empty reply.
    g_dbus_method_invocation_return_value(call, nullptr);
}

GVariant* on_get(GDBusConnection*, char const*, char const*, char const*, char const* property, GError**, void*)
{
    if (g_str_equal(property, "IsStatusNotifierHostRegistered"))
        return g_variant_new_boolean(TRUE);
    if (g_str_equal(property, "ProtocolVersion"))
        return g_variant_new_int32(0);
    GVariantBuilder list;
    // Giving the type up front lets an empty set still yield a valid empty array.
    g_variant_builder_init(&list, G_VARIANT_TYPE("as"));
    for (auto const& item : items)
        g_variant_builder_add(&list, "s", item.c_str());
    return g_variant_builder_end(&list);
}

}

int main()
{
    // Static, so the captureless lambda below can use it.
    static GDBusInterfaceVTable const handlers { on_call, on_get, nullptr, {} };
    g_bus_own_name(
        G_BUS_TYPE_SESSION, name, G_BUS_NAME_OWNER_FLAGS_NONE,
        [](GDBusConnection* bus, char const*, void*) {
            // This callback runs before the name is requested, so clients that see the name find
            // the object already there.
            auto* const node = g_dbus_node_info_new_for_xml(interface_xml, nullptr);
            g_dbus_connection_register_object(bus, path, node->interfaces[0], &handlers, nullptr, nullptr, nullptr);
        },
        nullptr, [](GDBusConnection*, char const*, void*) { exit(1); }, nullptr, nullptr);
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}
