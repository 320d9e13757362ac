#include "src/commands/tray_menu.h"

#include "src/desktop/main_window.h"

namespace sorvek {

void handle_tray_menu_event(Shell& shell, std::string_view id)
{
    if (id == "settings")
        show_main_window(shell);
    else if (id == "quit")
        shell.request_exit(0);
}

}
