#include "libs/shell/gtk/file_drops.h"

#include "libs/platform/linux/glib.h"

#include <utility>

#include <gtk/gtk.h>

namespace sorvek {

namespace {
    GdkAtom file_list() { return gdk_atom_intern_static_string("text/uri-list"); }

    bool has_files(GdkDragContext* drag)
    {
        return g_list_find(gdk_drag_context_list_targets(drag), GDK_ATOM_TO_POINTER(file_list())) != nullptr;
    }

    std::vector<std::string> paths_in(GtkSelectionData* data)
    {
        std::vector<std::string> paths;
        auto** const addresses = gtk_selection_data_get_uris(data);
        for (auto** address = addresses; address && *address; ++address)
            if (GlibPtr<char> const path { g_filename_from_uri(*address, nullptr, nullptr) }) // not of web pages
                paths.emplace_back(path.get());
        g_strfreev(addresses);
        return paths;
    }
}

struct FileDrops::Signals {
    // The paths are asked for when the drag comes in, and again for the drop: the first answer may still be on its way.
    static gboolean on_motion(GtkWidget* widget, GdkDragContext* drag, int, int, guint time, FileDrops* drops)
    {
        if (!has_files(drag))
            return FALSE;
        if (std::exchange(drops->m_state, State::Inside) != State::Inside)
            gtk_drag_get_data(widget, drag, file_list(), time);
        gdk_drag_status(drag, GDK_ACTION_COPY, time);
        return TRUE;
    }

    static gboolean on_drop(GtkWidget* widget, GdkDragContext* drag, int, int, guint time, FileDrops* drops)
    {
        if (!has_files(drag))
            return FALSE;
        drops->m_state = State::Dropped;
        gtk_drag_get_data(widget, drag, file_list(), time);
        return TRUE;
    }

    // Also right before each drop.
    static void on_leave(GtkWidget*, GdkDragContext*, guint, FileDrops* drops)
    {
        if (std::exchange(drops->m_state, State::Outside) == State::Inside)
            drops->m_handler(files_left, {});
    }

    static void on_data(
        GtkWidget* widget, GdkDragContext* drag, int, int, GtkSelectionData* data, guint, guint time, FileDrops* drops)
    {
        if (!has_files(drag))
            return;
        g_signal_stop_emission_by_name(widget, "drag-data-received"); // The web view knows nothing of this drag.
        auto const paths = paths_in(data);
        if (drops->m_state == State::Inside && !paths.empty())
            drops->m_handler(files_entered, paths);
        if (drops->m_state != State::Dropped)
            return;
        drops->m_state = State::Outside;
        gtk_drag_finish(drag, !paths.empty(), FALSE, time);
        if (!paths.empty())
            drops->m_handler(files_dropped, paths);
    }
};

FileDrops::FileDrops(GtkWidget* widget, Handler handler)
    : m_handler(std::move(handler))
{
    g_signal_connect(widget, "drag-motion", G_CALLBACK(Signals::on_motion), this);
    g_signal_connect(widget, "drag-drop", G_CALLBACK(Signals::on_drop), this);
    g_signal_connect(widget, "drag-leave", G_CALLBACK(Signals::on_leave), this);
    g_signal_connect(widget, "drag-data-received", G_CALLBACK(Signals::on_data), this);
}

}
