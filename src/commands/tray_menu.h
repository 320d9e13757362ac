#pragma once
#include "libs/shell/shell.h"

#include <string_view>

namespace sorvek {

// Does what the user has chosen from the tray's menu, as pages would. Main thread.
void handle_tray_menu_event(Shell&, std::string_view id);

}
