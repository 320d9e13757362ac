#pragma once
#include <functional>
#include <optional>
#include <string>

namespace sorvek {

// Which application gets the user's keys. The desktop's shell manages this.
struct FocusedApplication {
    // As its menu entry calls it: "Text Editor". Empty if nothing has the focus. Any thread; blocks for some
    // milliseconds.
    std::function<std::optional<std::string>()> name;
};

}
