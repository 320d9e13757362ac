#pragma once
#include "libs/shell/shell.h"

typedef struct _GtkWidget GtkWidget;

namespace sorvek {

class WebContext;

// What stands behind every page: --color-background of frontend/src/theme.css.
char const* page_colour(bool is_dark);

// One web page in one window, and the way between it and the program: frontend/src/bridge.ts has the contract. A page
// whose process dies comes back by itself. Main thread.
class Page {
public:
    enum class Background {
        Opaque,
        Transparent, // to what is behind the window, where the desktop can show that
    };

    // Both must outlive the page. `path` is read once load() is called.
    Page(Shell&, WebContext&, std::string label, std::string path, Background);
    ~Page();

    GtkWidget* view() const;
    // Only the first call counts. Events are held for the page from the beginning.
    void load();
    // Runs once, as soon as the page has begun to listen.
    void when_ready(std::move_only_function<void()>);
    // What stands behind the page, until it is painted and wherever it is transparent.
    void set_dark(bool);

    // The page wants events of this name, or no more of them.
    void listen(std::string event);
    void unlisten(std::string const& event);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

}
