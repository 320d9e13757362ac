#pragma once
#include "libs/platform/clipboard.h"

namespace sorvek {

// For compositors that let programs manage the clipboard, by wlr-data-control: KWin and wlroots. There X11 programs
// can't change it while a Wayland window has the focus; while one of X11's has it, `x11` serves. Fails with Unavailable
// where the compositor doesn't know that protocol.
Result<std::shared_ptr<Clipboard>> open_wayland_clipboard(std::shared_ptr<Clipboard> x11);

}
