#pragma once
#include "libs/base/error.h"
#include "libs/shell/main_loop.h"

namespace sorvek {

class Shell;

// Joins the user's display. Fails without one. If the display goes away later, the program ends in order.
Result<> start_gtk(Shell&);

// GTK's own loop, which turns the shell's beside it. After start_gtk().
class GtkMainLoop : public MainLoop {
public:
    void run(int work, std::move_only_function<bool()> turn) override;
};

}
