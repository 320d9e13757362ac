#pragma once
#include "libs/shell/dialogs.h"

#include <functional>

typedef struct _GtkWidget GtkWidget;

namespace sorvek {

class Shell;

// An error in a window of its own. Returns when the user has closed it. Main thread, after start_gtk().
void show_message(char const* text);

class GtkDialogs : public Dialogs {
public:
    // They stand before this window.
    GtkDialogs(Shell& shell, GtkWidget* window)
        : m_shell(shell)
        , m_window(window)
    {
    }
    std::vector<std::filesystem::path> open_files(std::vector<FileFilter> const&, bool multiple) override;
    std::optional<std::filesystem::path> save_file(std::string proposed_name, std::vector<FileFilter> const&) override;

private:
    std::vector<std::filesystem::path> ask(
        int action, std::vector<FileFilter> const&, std::function<void(void* chooser)> prepare);

    Shell& m_shell;
    GtkWidget* const m_window;
};

}
