#pragma once
#include <functional>
#include <memory>

typedef struct _GDBusConnection GDBusConnection;

namespace sorvek {

// Whether the desktop is dark: what its settings portal says, else GTK's own theme. Main thread.
class DesktopTheme {
public:
    explicit DesktopTheme(std::function<void()> on_change);
    bool is_dark() const { return m_is_dark; }

private:
    void follow_portal(GDBusConnection*);
    void set_scheme(unsigned scheme);

    std::function<void()> const m_on_change;
    bool const m_gtk_is_dark;
    bool m_is_dark;
};

}
