#pragma once
#include "libs/shell/events.h"

namespace sorvek {

// In physical pixels.
struct Point {
    int x = 0;
    int y = 0;
};
struct Rectangle {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    bool operator==(Rectangle const&) const = default;
};

struct Monitor {
    Rectangle area; // all of it, panels included
    double scale = 1;
};
struct ScreenLayout {
    std::vector<Monitor> monitors; // the primary one first
    std::optional<Point> cursor;
    double text_scale = 1; // how much larger than usual the user wants all text
};

struct WindowState {
    bool is_visible = false;
    bool is_focused = false;
    bool is_minimized = false;
    bool is_maximized = false;
    bool is_fullscreen = false;
};

// Files that the user drags over a window, for its page. They leave also right before they are dropped.
using FileEvent = Event<std::vector<std::string>>; // with their paths
inline constexpr FileEvent files_entered { "files-entered" };
inline constexpr FileEvent files_left { "files-left" }; // without
inline constexpr FileEvent files_dropped { "files-dropped" };

// The program's windows, by label: "main", "recording_overlay". A desktop's shell manages them; elsewhere
// shell.find<Windows>() is empty, and whoever wants to show something goes without. Main thread.
class Windows {
public:
    virtual ~Windows() = default;
    virtual std::vector<std::string> labels() const = 0;

    // Unminimises, shows and focuses it.
    virtual void bring_to_front(std::string_view label) = 0;
    // Shows it as it stands: the keyboard stays where it is.
    virtual void show(std::string_view label) = 0;
    virtual void hide(std::string_view label) = 0;
    // Moves and resizes it in one step.
    virtual void place(std::string_view label, Rectangle) = 0;
    virtual ScreenLayout screen_layout() const = 0;
    virtual WindowState state(std::string_view label) const = 0;
    // Whether the page in it is sent events of this name.
    virtual void set_listening(std::string_view label, std::string event, bool) = 0;

    // None: as the desktop does.
    virtual void set_dark(std::string_view label, std::optional<bool> dark) = 0;
    // Whether the desktop's theme is dark, whatever the windows want.
    virtual bool desktop_is_dark() const = 0;
};

}
