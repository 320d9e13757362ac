#pragma once
#include "libs/shell/gtk/desktop_theme.h"
#include "libs/shell/gtk/file_drops.h"
#include "libs/shell/gtk/page.h"
#include "libs/shell/windows.h"

#include <filesystem>

typedef struct _GtkCssProvider GtkCssProvider;

namespace sorvek {

// The program's two windows, each with its page. Both are there from the beginning, hidden.
class GtkWindows : public Windows {
public:
    struct Handlers {
        std::function<void(std::string_view label)> on_close; // The user wants to close a window.
        std::function<void(bool dark)> on_desktop_theme;
        std::function<void()> on_monitors; // One has come or gone, or stands elsewhere.
    };
    // Begins to fetch the main window's page. The overlay's follows soon after, or when it is first shown.
    // Both references must outlive it.
    GtkWindows(Shell&, WebContext&, std::filesystem::path const& icon, Handlers);

    // Null where there is no such window.
    Page* find_page(std::string_view label);
    GtkWidget* find(std::string_view label) const;

    std::vector<std::string> labels() const override;
    void bring_to_front(std::string_view label) override;
    void show(std::string_view label) override;
    void hide(std::string_view label) override;
    void place(std::string_view label, Rectangle) override;
    ScreenLayout screen_layout() const override;
    WindowState state(std::string_view label) const override;
    void set_listening(std::string_view label, std::string event, bool) override;
    void set_dark(std::string_view label, std::optional<bool> dark) override;
    bool desktop_is_dark() const override { return m_theme.is_dark(); }

private:
    struct Window {
        std::string label;
        GtkWidget* widget;
        std::unique_ptr<Page> page;
    };
    void add(std::string label, GtkWidget*, std::unique_ptr<Page>);
    void open_main_window(std::filesystem::path const& icon);
    void open_overlay();
    void apply_theme();

    Shell& m_shell;
    WebContext& m_context;
    Handlers const m_handlers;
    std::vector<Window> m_windows;
    std::unique_ptr<FileDrops> m_file_drops; // on the main window
    GtkCssProvider* const m_main_style;      // what the main window itself looks like
    std::optional<bool> m_wants_dark;        // None: as the desktop is.
    DesktopTheme m_theme;
    std::vector<Registration> m_subscriptions;
};

}
