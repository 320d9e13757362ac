#pragma once
#include "src/settings/settings.h"

namespace sorvek {

// The window "main", where there is one. Any thread.
void show_main_window(Shell&);
void apply_window_theme(Shell&, Theme);

// Whether the program has an icon in the panel: then it goes on when the main window is closed.
bool tray_icon_enabled(Shell&);

}
