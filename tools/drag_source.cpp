// A window from which files are dragged into another:
//
//     drag_source FILE...
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include <gtk/gtk.h>

static std::vector<std::string> addresses;

static void give_files(GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint, guint, gpointer)
{
    std::vector<char*> list;
    for (auto& address : addresses)
        list.push_back(address.data());
    list.push_back(nullptr);
    gtk_selection_data_set_uris(data, list.data());
}

int main(int argc, char** argv)
{
    g_set_prgname(
        "files"); // GTK names a window of its own so. Only the one with the files is to be found by its title.
    if (!gtk_init_check(&argc, &argv) || argc < 2) {
        std::fputs("usage, on a desktop: drag_source FILE...\n", stderr);
        return 2;
    }
    for (int i = 1; i < argc; ++i) {
        auto* const address = g_filename_to_uri(std::filesystem::absolute(argv[i]).c_str(), nullptr, nullptr);
        addresses.emplace_back(address);
        g_free(address);
    }
    auto* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), "drag_source");
    gtk_window_set_default_size(GTK_WINDOW(window), 200, 100);
    g_signal_connect(window, "destroy", G_CALLBACK(gtk_main_quit), nullptr);

    auto* const handle = gtk_event_box_new();
    gtk_container_add(GTK_CONTAINER(handle), gtk_label_new("Drag from here"));
    gtk_container_add(GTK_CONTAINER(window), handle);
    gtk_drag_source_set(handle, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
    gtk_drag_source_add_uri_targets(handle);
    g_signal_connect(handle, "drag-data-get", G_CALLBACK(give_files), nullptr);
    gtk_widget_show_all(window);
    gtk_main();
}
