#pragma once
#include "libs/shell/shell.h"

#include <atomic>

namespace sorvek {

// The icon in the panel shows what the program does and whether something is wrong. Without a desktop all of this does
// nothing. Any thread.

enum class TrayActivity { Idle, Recording, Transcribing };

// Managed by the shell wherever there may be an icon.
struct TrayState {
    std::atomic<TrayActivity> activity = TrayActivity::Idle;
    std::atomic<bool> apply_scheduled = false;
};

// Draws the icon and its menu anew from settings and state; several requests make one redraw.
void request_tray_sync(Shell&);
void set_tray_state(Shell&, TrayActivity);
void set_tray_icon_visible(Shell&, bool);

}
