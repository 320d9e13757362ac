#pragma once
#include "libs/shell/tray_icon.h"

#include <functional>
#include <memory>

typedef struct _GDBusConnection GDBusConnection;

namespace sorvek {

// A tray icon as the panels of today's desktops know it: a StatusNotifierItem on the session bus, drawn by whichever
// panel is there, now or later.
class StatusNotifier : public TrayIcon {
public:
    struct Handlers {
        std::function<void()> on_click;
        std::function<void(std::string_view id)> on_choose; // an entry of the menu
    };
    StatusNotifier(GDBusConnection*, Handlers);
    ~StatusNotifier() override;

    Result<> show(View) override;
    void set_visible(bool) override;
    bool is_shown() const override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

}
