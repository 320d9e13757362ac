#pragma once
#include "libs/shell/shell.h"
#include "libs/shell/tray_icon.h"
#include "src/desktop/notices.h"

#include <atomic>

namespace sorvek {

// The icon in the panel shows what the program does and whether something is wrong; its menu does the daily work.
// Without a desktop all of this does nothing. Any thread, and nobody waits.

enum class TrayActivity { Idle, Recording, Transcribing };

// Managed by the shell wherever there may be an icon.
class TrayState {
public:
    // Makes the menu from settings and state. `error` is what the user should see to first. On a worker, one call at a
    // time: it may look at the disk.
    using MakeMenu = std::function<TrayIcon::Menu(TrayActivity, std::optional<NoticeCode> error)>;
    explicit TrayState(MakeMenu make_menu = [](auto, auto) { return TrayIcon::Menu {}; })
        : m_make_menu(std::move(make_menu))
    {
    }

    std::atomic<TrayActivity> activity = TrayActivity::Idle;

private:
    friend void request_tray_sync(Shell&);
    struct View {
        TrayActivity activity {};
        std::optional<NoticeCode> error {};
        TrayIcon::Menu menu {};
    };

    void compute_views(Shell&, std::shared_ptr<TrayState> const& self);
    void apply(Shell&);

    MakeMenu const m_make_menu;
    std::mutex m_mutex;          // for the next three
    bool m_is_requested = false; // since the last view was begun
    bool m_is_computing = false;
    std::optional<View> m_pending;           // on its way to the main thread
    std::optional<TrayIcon::View> m_applied; // the main thread's
};

// Draws the icon and its menu anew from settings and state. Requests that come together make one redraw, and one that
// changes nothing makes none.
void request_tray_sync(Shell&);
void set_tray_state(Shell&, TrayActivity);
void set_tray_icon_visible(Shell&, bool);

}
