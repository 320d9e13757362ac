#pragma once
#include "libs/base/error.h"

#include <filesystem>
#include <string>
#include <vector>

namespace sorvek {

// The program's icon in the desktop's panel. A desktop's shell manages it, hidden at first. Main thread.
class TrayIcon {
public:
    struct Entry {
        std::string id; // comes back when the user chooses it
        std::string text;
        bool operator==(Entry const&) const = default;
    };
    struct View {
        std::filesystem::path picture; // a PNG file
        std::string tooltip;
        std::vector<Entry> menu; // An entry without an id is a line between the others.
        bool operator==(View const&) const = default;
    };

    virtual ~TrayIcon() = default;
    // What hasn't changed since the last call is left alone. Fails if the picture can't be read: the old one stays.
    virtual Result<> show(View) = 0;
    virtual void set_visible(bool) = 0;
    // Whether the user can see it: some desktops have no panel for such icons.
    virtual bool is_shown() const = 0;
};

}
