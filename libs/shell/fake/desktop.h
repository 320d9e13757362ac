#pragma once
#include "libs/shell/tray_icon.h"
#include "libs/shell/windows.h"

#include <algorithm>
#include <functional>
#include <set>

namespace sorvek {

// A desktop for tests: both windows on one monitor, and a panel. It shows what was asked for, nowhere but here.
struct FakeWindows : Windows {
    std::set<std::string, std::less<>> visible;
    Rectangle overlay_place;
    ScreenLayout layout { .monitors = { { .area = { 0, 0, 1920, 1080 } } }, .cursor = {} };
    bool is_dark = false;

    std::vector<std::string> labels() const override { return { "main", "recording_overlay" }; }
    void bring_to_front(std::string_view label) override { show(label); }
    void show(std::string_view label) override { visible.emplace(label); }
    void hide(std::string_view label) override { visible.erase(std::string(label)); }
    void place(std::string_view, Rectangle place) override { overlay_place = place; }
    ScreenLayout screen_layout() const override { return layout; }
    WindowState state(std::string_view label) const override { return { .is_visible = visible.contains(label) }; }
    void set_listening(std::string_view, std::string, bool) override { }
    void set_dark(std::string_view, std::optional<bool>) override { }
    bool desktop_is_dark() const override { return is_dark; }
};

struct FakeTrayIcon : TrayIcon {
    std::vector<View> shown;
    bool is_visible = false;
    bool has_panel = true;
    std::function<void()> on_show = [] {};

    Result<> show(View view) override
    {
        shown.push_back(std::move(view));
        on_show();
        return {};
    }
    void set_visible(bool visible) override { is_visible = visible; }
    bool is_shown() const override { return is_visible && has_panel; }
};

}
