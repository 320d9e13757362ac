#pragma once
#include "src/desktop/tray.h"
#include "src/language_detection/language_status.h"

namespace sorvek {

// What the tray's menu tells and offers, and what the user's choices do.
//
//     auto const menu = tray_menu(compute_tray_view(shell, TrayActivity::Idle, {}));   // on a worker
//     handle_tray_menu_event(shell, "copy_last_transcript");

struct TrayChoice {
    std::string id; // a model's, or a language's code
    std::string name;
    bool operator==(TrayChoice const&) const = default;
};

// The languages that the user may choose for the model. Their names are English, whatever the program speaks.
struct TrayLanguages {
    std::string current = "auto";
    std::vector<TrayChoice> primary {}; // what the user speaks, and the current one
    std::vector<TrayChoice> others {};  // by name
    bool has_auto = false;              // Auto would work.
};
// None where there is no choice.
std::optional<TrayLanguages> tray_languages(
    LanguageStatus const&, std::vector<std::string> const& spoken, std::vector<std::string> const& supported);

struct TrayView {
    std::string app_language = "en";
    std::optional<NoticeCode> error {};
    bool is_busy = false; // The rest is only told while nobody dictates.
    std::string selected_model {};
    std::vector<TrayChoice> models {}; // those on this disk, by name
    bool is_model_loading = false;
    bool is_model_loaded = false;
    std::optional<TrayLanguages> languages {};
};
// Looks at the disk.
TrayView compute_tray_view(Shell&, TrayActivity, std::optional<NoticeCode> error);
TrayIcon::Menu tray_menu(TrayView const&);

// Does what the user has chosen. Failures go to the log. Main thread; never blocks.
void handle_tray_menu_event(Shell&, std::string_view id);

}
