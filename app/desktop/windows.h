#pragma once
#include "libs/shell/shell.h"

namespace sorvek {

// Both windows with their pages, hidden, and what pages need of a desktop. Manages them as Windows, Dialogs and Opener.
void open_windows(Shell&);
// Manages a TrayIcon once the session bus is there.
void open_tray_icon(Shell&);
// Manages DesktopShortcuts in a Wayland session, and RestKillWindow on Plasma.
void open_desktop_shortcuts(Shell&);

}
