#pragma once
#include "src/settings/settings.h"

namespace sorvek {

struct CliArgs;

// The window "main", where there is one. Any thread.
void show_main_window(Shell&);
void apply_window_theme(Shell&, Theme);

// Whether the program has an icon in the panel: then it goes on when the main window is closed.
bool tray_icon_enabled(Shell&);

// Whether a start shows the window. A microphone that the system denies has to be seen to first.
bool main_window_shows_at_start(CliArgs const&, AppSettings const&, bool microphone_is_denied);

// The main window's page is gone or out of sight. Should it have been recording a shortcut, the others work again. Main
// thread.
void give_shortcuts_back(Shell&);

// The user closes a window: it hides, or the program ends. Main thread.
void handle_close_request(Shell&, std::string_view label);

}
