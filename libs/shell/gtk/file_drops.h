#pragma once
#include "libs/shell/windows.h"

typedef struct _GdkDragContext GdkDragContext;
typedef struct _GtkWidget GtkWidget;

namespace sorvek {

// Takes the files that the user drags over a widget, and lives as long. A web view would tell its page that something
// is dragged, but neither names nor paths. What isn't files, such as text, is left to the widget. Main thread.
class FileDrops {
public:
    using Handler = std::function<void(FileEvent const&, std::vector<std::string> const& paths)>;
    FileDrops(GtkWidget*, Handler);
    FileDrops(FileDrops const&) = delete;
    FileDrops& operator=(FileDrops const&) = delete;

private:
    struct Signals;

    Handler const m_handler;
    enum class State { Outside, Inside, Dropped } m_state = State::Outside;
};

}
