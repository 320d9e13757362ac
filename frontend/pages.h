// The web pages, which are part of the program: nothing of them is read from disk.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace sorvek::pages {

struct File {
    std::string_view mime_type; // "text/javascript"
    std::string bytes;
};

// The file at exactly this path, unpacked anew at each call: "/index.html" is the main window's page,
// "/src/overlay/index.html" the overlay's, and "/startup.js" the script that runs in both before their own
// (src/bridge.ts has the contract between them and the program). Empty where there is none.
std::optional<File> read(std::string_view path);

// What a window gets that asks for a path: a page also by a shorter name, and the main page where nothing lies.
std::optional<File> serve(std::string_view path);

}
