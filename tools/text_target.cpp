// A window with a text field, to dictate into:
//
//     text_target [--stall MS] FILE
//
// FILE holds its text, from when the window has the focus and gets the keys. Keys that write nothing appear by name, as
// <Escape>. With --stall the window hangs for that long, again and again.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include <gtk/gtk.h>

static std::filesystem::path file;

static gboolean save(gpointer view)
{
    auto* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(view));
    GtkTextIter start, end;
    gtk_text_buffer_get_bounds(buffer, &start, &end);
    auto* const text = gtk_text_buffer_get_text(buffer, &start, &end, true);
    auto beside = file;
    beside += ".new";
    std::ofstream { beside } << text;
    std::filesystem::rename(beside, file);
    g_free(text);
    return false;
}

// Once all keys that have arrived are in it.
static void save_soon(GtkTextBuffer*, gpointer view)
{
    g_idle_remove_by_data(view);
    g_idle_add(save, view);
}

static gboolean show_silent_key(GtkWidget* view, GdkEventKey* event, gpointer)
{
    bool const writes = gdk_keyval_to_unicode(event->keyval) >= ' ' || event->keyval == GDK_KEY_Return
        || event->keyval == GDK_KEY_Tab || event->keyval == GDK_KEY_BackSpace;
    bool const is_for_desktop = event->state & GDK_MOD4_MASK; // With Super held nothing is written.
    if (event->is_modifier || (!is_for_desktop && (writes || event->state & (GDK_CONTROL_MASK | GDK_SHIFT_MASK))))
        return false;
    auto const* const key = gdk_keyval_name(event->keyval);
    if (!key) // Hotkeys press one that means nothing.
        return false;
    auto const name = std::string("<") + key + ">";
    gtk_text_buffer_insert_at_cursor(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)), name.c_str(), -1);
    return true;
}

static gboolean stall(gpointer milliseconds)
{
    g_usleep(GPOINTER_TO_UINT(milliseconds) * 1000);
    g_timeout_add(20, stall, milliseconds);
    return false;
}

int main(int argc, char** argv)
{
    bool const stalls = argc == 4 && argv[1] == std::string_view("--stall");
    if (argc != 2 && !stalls) {
        std::fputs("usage: text_target [--stall MS] FILE\n", stderr);
        return 2;
    }
    gtk_init(&argc, &argv);
    file = argv[argc - 1];

    auto* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), file.c_str());
    gtk_window_set_default_size(GTK_WINDOW(window), 600, 400);
    g_signal_connect(window, "destroy", G_CALLBACK(gtk_main_quit), nullptr);
    auto* const view = gtk_text_view_new();
    gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(view), GTK_WRAP_WORD_CHAR);
    g_signal_connect(view, "key-press-event", G_CALLBACK(show_silent_key), nullptr);
    g_signal_connect(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)), "changed", G_CALLBACK(save_soon), view);
    g_signal_connect_swapped(window, "focus-in-event", G_CALLBACK(save), view);
    gtk_container_add(GTK_CONTAINER(window), view);
    gtk_widget_show_all(window);
    if (stalls)
        g_timeout_add(20, stall, GUINT_TO_POINTER(std::atoi(argv[2])));
    gtk_main();
}
