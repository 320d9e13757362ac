#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace sorvek {

class X11Connection;

// What a desktop tells about the window that gets the user's keys.
struct FocusedWindow {
    std::vector<std::string> application {}; // its names, the best one first
    std::uint32_t process = 0;               // 0: unknown
};

// Each asks one kind of desktop. All block, for some milliseconds or until a window that hangs has had its time. Empty
// if none of its windows has the focus.
std::optional<FocusedWindow> x11_focused_window(X11Connection const&);
// KWin's scripts know it, and nobody else does: it gets one for each question.
std::optional<FocusedWindow> kwin_focused_window();
// GNOME tells no program. But most windows there tell it themselves, to those who read the screen aloud.
std::optional<FocusedWindow> accessible_focused_window();
// By zwlr_foreign_toplevel_management_v1.
std::optional<FocusedWindow> wlroots_focused_window();

}
