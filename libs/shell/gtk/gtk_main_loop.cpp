#include "libs/shell/gtk/gtk_main_loop.h"

#include "libs/shell/shell.h"

#include <clocale>

#include <glib-unix.h>
#include <gtk/gtk.h>

#include <X11/Xlib.h>

namespace sorvek {

Result<> start_gtk(Shell& shell)
{
    if (!gtk_init_check(nullptr, nullptr))
        return fail(Error::Kind::Unavailable, "no display");
    // GTK takes over the user's locale, and with it decimal commas in everything that is read and written.
    std::setlocale(LC_NUMERIC, "C");
    // GDK would leave at once. The program ends in order instead, with what is left of the display alone.
    static Shell* ending = &shell;
    XSetIOErrorHandler([](Display*) -> int { ending->exit_now(0); });
    return {};
}

void GtkMainLoop::run(int work, std::move_only_function<bool()> turn)
{
    struct Running {
        std::move_only_function<bool()> turn;
        GMainLoop* loop = g_main_loop_new(nullptr, FALSE);
    } running { std::move(turn) };
    auto const on_work = [](int, GIOCondition, void* data) -> gboolean {
        auto& running = *static_cast<Running*>(data);
        if (running.turn())
            return G_SOURCE_CONTINUE;
        g_main_loop_quit(running.loop);
        return G_SOURCE_REMOVE;
    };
    g_unix_fd_add(work, G_IO_IN, on_work, &running);
    g_main_loop_run(running.loop);
    g_main_loop_unref(running.loop);
}

}
