#pragma once
#include "libs/base/error.h"

#include <filesystem>
#include <string>
#include <vector>

namespace sorvek {

// The program's icon in the desktop's panel. A desktop's shell manages it, hidden at first. Main thread.
class TrayIcon {
public:
    // What an entry of the menu is, by its kind:
    //
    //     { .id = "quit", .text = "Quit", .shortcut = "Ctrl+Q" }
    //     { .kind = Entry::Kind::Choice, .id = "language:de", .text = "German", .is_checked = true }
    //     { .kind = Entry::Kind::Submenu, .id = "languages", .text = "Language", .entries = { … } }
    //     Entry::line()
    struct Entry {
        enum class Kind {
            Action,
            Choice, // one of several, of which one is checked
            Submenu,
            Line, // between others
        };
        Kind kind = Kind::Action;
        std::string id {}; // Comes back when the user chooses it. No other entry of the menu has it.
        std::string text {};
        bool is_enabled = true;
        bool is_checked = false;
        std::string shortcut {}; // shown beside the text, and nothing else: "Ctrl+Q"
        std::vector<Entry> entries {};

        static Entry line() { return { .kind = Kind::Line }; }
        bool operator==(Entry const&) const = default;
    };
    using Menu = std::vector<Entry>;
    struct View {
        std::filesystem::path picture; // a PNG file
        std::string tooltip;
        Menu menu;
        bool operator==(View const&) const = default;
    };

    virtual ~TrayIcon() = default;
    // What hasn't changed since the last call is left alone, and an open menu stays open while its entries are the
    // same. Fails if the picture can't be read: the old one stays.
    virtual Result<> show(View) = 0;
    virtual void set_visible(bool) = 0;
    // Whether the user can see it: some desktops have no panel for such icons.
    virtual bool is_shown() const = 0;
};

}
