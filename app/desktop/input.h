#pragma once
#include "libs/shell/shell.h"

namespace sorvek {

// Manages what an X11 desktop has for keys and texts.
void open_input(Shell&);

}
