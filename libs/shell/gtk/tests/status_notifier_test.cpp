/*
 * Tests a tray icon's menu the way a desktop panel meets it, over D-Bus. The fixture starts a
 * private session bus and opens two connections to it: the icon answers on `program`, and the test
 * plays the panel on `panel`. show() hands the icon a menu and returns the signals that followed,
 * layout() reads the menu back as text, and click() reports a choice, which ends up in `chosen`.
 * Both ends share one thread, so nothing arrives unless call() turns the main context.
 */
#include "libs/shell/gtk/status_notifier.h"

#include "libs/platform/linux/glib.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace sorvek {
namespace {
    using testing::ElementsAre;
    using testing::IsEmpty;
    using Kind = TrayIcon::Entry::Kind;

    // "4 Models (5 small, 6 big)": each entry with its number, and what is below it.
    std::string as_text(GVariant* layout)
    {
        int number;
        GVariant *properties, *below;
        char const* label = "---";
        // The "@" formats hand out new references, so `properties` and `below` must be released at
        // the end.
        g_variant_get(layout, "(i@a{sv}@av)", &number, &properties, &below);
        // "&s" only borrows the string from `properties`, so the label must be used before that is
        // released. Without a label the dashes stay, as for a separating line.
        g_variant_lookup(properties, "label", "&s", &label);
        auto text = fmt::format("{} {}", number, label);
        for (std::size_t i = 0; i < g_variant_n_children(below); ++i) {
            GlibPtr<GVariant> const boxed { g_variant_get_child_value(below, i) };
            // Each child of an "av" array is a variant that boxes the real value. It must be
            // unwrapped before the recursion can read it as (ia{sv}av).
            GlibPtr<GVariant> const entry { g_variant_get_variant(boxed.get()) };
            text += (i == 0 ? " (" : ", ") + as_text(entry.get());
        }
        text += g_variant_n_children(below) > 0 ? ")" : "";
        g_variant_unref(properties);
        g_variant_unref(below);
        return text;
    }

    // A panel on a session bus of its own, beside the program's icon.
    class StatusNotifierTest : public testing::Test {
    protected:
        using Menu = TrayIcon::Menu;

        StatusNotifierTest()
        {
            auto const on_signal
                = [](GDBusConnection*, char const*, char const*, char const*, char const* name, GVariant*,
                      void* signals) { static_cast<std::vector<std::string>*>(signals)->emplace_back(name); };
            // Only the sender is filtered: whatever the program's connection emits is recorded by
            // name, on any interface or path. An unexpected signal therefore fails an ElementsAre
            // check too.
            g_dbus_connection_signal_subscribe(panel.get(), g_dbus_connection_get_unique_name(program.get()), nullptr,
                nullptr, nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_signal, &signals, nullptr);
            layout(0, 0); // When this is answered, the bus has noted what the panel listens to.
        }
        ~StatusNotifierTest() override { g_object_unref(bus); }

        static GTestDBus* start_bus()
        {
            auto* const bus = g_test_dbus_new(G_TEST_DBUS_NONE);
            g_test_dbus_up(bus);
            return bus;
        }

        GlibPtr<GVariant> call(char const* method, GVariant* arguments)
        {
            // Doubles as the flag that the reply has come, as the loop below ends once it is set.
            GVariant* answer = nullptr;
            auto const on_answer = [](GObject* connection, GAsyncResult* result, void* answer) {
                GlibError error;
                *static_cast<GVariant**>(answer)
                    = g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, error.out());
                // A failed call leaves a null answer, with which the loop would wait forever. The
                // error's text takes its place.
                if (error)
                    *static_cast<GVariant**>(answer) = g_variant_ref_sink(g_variant_new_string(error.text().c_str()));
            };
            g_dbus_connection_call(panel.get(), g_dbus_connection_get_unique_name(program.get()), "/Menu",
                "com.canonical.dbusmenu", method, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, on_answer,
                &answer);
            // Waiting this way instead of with a synchronous call lets signals and callbacks of
            // this thread's main context run meanwhile.
            while (!answer)
                g_main_context_iteration(nullptr, TRUE);
            return GlibPtr<GVariant> { answer };
        }
        std::string layout(int parent, int depth)
        {
            // The reply holds the layout's revision first and the tree second, hence child 1.
            auto const answer = call("GetLayout", g_variant_new("(ii@as)", parent, depth, g_variant_new_strv({}, 0)));
            return as_text(GlibPtr<GVariant> { g_variant_get_child_value(answer.get(), 1) }.get());
        }
        void click(int number)
        {
            // The reply is awaited but not looked at, so a number that the menu refuses does not
            // fail the test here.
            call("Event", g_variant_new("(isvu)", number, "clicked", g_variant_new_int32(0), 0U));
        }
        // The signals that the panel gets when the menu becomes this one.
        std::vector<std::string> show(Menu menu)
        {
            // Drops what earlier menus caused, so that the result belongs to this menu alone.
            signals.clear();
            EXPECT_TRUE(icon.show({ "resources/tray_idle.png", "Sorvek", std::move(menu) }));
            layout(0, 0); // Its answer comes after them.
            return signals;
        }

        // The order of these fields matters: the bus must run before anybody connects, and `icon`
        // comes last, so it is destroyed before the connection and the lists that it uses.
        GTestDBus* bus = start_bus();
        GlibPtr<GDBusConnection> program = connect_to_bus(g_test_dbus_get_bus_address(bus));
        GlibPtr<GDBusConnection> panel = connect_to_bus(g_test_dbus_get_bus_address(bus));
        std::vector<std::string> signals;
        std::vector<std::string> chosen;
        StatusNotifier icon { program.get(),
            { .on_click = [] {}, .on_choose = [this](std::string_view id) { chosen.emplace_back(id); } } };
    };

    TEST_F(StatusNotifierTest, KeepsAnOpenMenuRight)
    {
        Menu menu {
            { .id = "copy", .text = "Copy" },
            TrayIcon::Entry::line(),
            { .kind = Kind::Submenu,
                .id = "models",
                .text = "Models",
                .entries = { { .kind = Kind::Choice, .id = "small", .text = "ggml_small_en" },
                    { .kind = Kind::Choice, .id = "big", .text = "Big" } } },
            { .id = "quit", .text = "Quit", .shortcut = "Ctrl+Q" },
        };
        EXPECT_THAT(show(menu), ElementsAre("NewIcon", "NewToolTip", "LayoutUpdated"));
        // Numbers run depth first from the root's 0, so the submenu's entries take 4 and 5 before
        // "Quit" gets 6. Underscores are doubled because a single one marks an access key in such
        // labels.
        EXPECT_EQ(layout(0, -1), "0 --- (1 Copy, 2 ---, 3 Models (4 ggml__small__en, 5 Big), 6 Quit)");
        EXPECT_EQ(layout(0, 1), "0 --- (1 Copy, 2 ---, 3 Models, 6 Quit)");
        EXPECT_EQ(layout(3, 1), "3 Models (4 ggml__small__en, 5 Big)");
        // The same menu again must cause no traffic.
        EXPECT_THAT(show(menu), IsEmpty());

        menu[2].entries[1].is_checked = true;
        menu[2].text = "Big";
        // A new label and a new check mark leave the structure alone, so the panel need not fetch
        // the layout again.
        EXPECT_THAT(show(menu), ElementsAre("ItemsPropertiesUpdated"));

        menu.erase(menu.begin());
        // After the first erase "Models" has moved from index 2 to 1.
        menu[1].entries.erase(menu[1].entries.begin());
        EXPECT_THAT(show(menu), ElementsAre("LayoutUpdated"));
        // What remains keeps its numbers: 1 and 4 are gone, and nothing moves up to fill them.
        EXPECT_EQ(layout(0, -1), "0 --- (2 ---, 3 Big (5 Big), 6 Quit)");
        for (int const number : { 6, 4, 0, 99, -1 }) // The panel may still show what has gone.
            click(number);
        // 4 was removed just now and still counts as "small". The root's 0 and the numbers that
        // never existed, 99 and -1, choose nothing.
        EXPECT_THAT(chosen, ElementsAre("quit", "small"));
    }
}
}
