#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// The program's windows, by label: "main", "recording_overlay". A desktop's shell manages them; elsewhere
// shell.find<Windows>() is empty, and whoever wants to show something goes without. Any thread.
class Windows {
public:
    virtual ~Windows() = default;
    virtual std::vector<std::string> labels() const = 0;
    // Unminimises, shows and focuses it.
    virtual void bring_to_front(std::string_view label) = 0;
    // None: as the desktop does.
    virtual void set_dark(std::string_view label, std::optional<bool> dark) = 0;
};

}
