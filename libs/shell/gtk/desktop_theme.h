#pragma once
#include "libs/base/registration.h"

#include <functional>
#include <memory>
#include <vector>

typedef struct _GDBusConnection GDBusConnection;

namespace sorvek {

class PendingCalls;

// Whether the desktop is dark: what its settings portal says, else GTK's own theme. Main thread.
class DesktopTheme {
public:
    explicit DesktopTheme(std::function<void()> on_change);
    ~DesktopTheme();
    bool is_dark() const { return m_is_dark; }

private:
    void follow_portal(GDBusConnection*);
    void update();

    std::function<void()> const m_on_change;
    bool const m_user_prefers_dark; // in GTK's settings, before the program writes there what its windows want
    unsigned m_scheme = 0;          // what the portal says: 1 is dark, 2 light, 0 no preference
    bool m_is_dark;
    std::unique_ptr<PendingCalls> const m_calls;
    std::vector<Registration> m_subscriptions;
};

}
