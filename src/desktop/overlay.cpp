#include "src/desktop/overlay.h"

#include "libs/base/log.h"
#include "libs/base/text.h"

#include <algorithm>
#include <cmath>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto log_target = "tarvo_app_lib::overlay";
    constexpr std::string_view window = "recording_overlay";
    constexpr auto fade_out = 300ms;
    constexpr auto notice_time = 4s;
    constexpr Clock::duration between_levels = 33ms;

    std::shared_ptr<Windows> find_window(Shell& shell)
    {
        auto windows = shell.find<Windows>();
        if (!windows)
            return nullptr;
        auto const labels = windows->labels();
        return std::ranges::find(labels, window) == labels.end() ? nullptr : windows;
    }

    void change(Shell& shell, std::move_only_function<void(OverlayState&)> how)
    {
        if (auto const overlay = shell.find<Overlay>())
            overlay->change(std::move(how));
    }
}

void Overlay::change(std::move_only_function<void(OverlayState&)> how)
{
    m_shell.post_to_main([this, how = std::move(how)]() mutable {
        how(m_state);
        follow();
    });
}

void Overlay::follow()
{
    auto const card = m_state.card();
    if (card == m_shown)
        return;
    m_shown = card;
    m_shows_dictation = card && !card->notice && card->mode != OverlayMode::Reading;
    if (!card)
        return hide();
    show();
    if (!card->notice)
        return;
    auto const end_notice = [this, card] {
        if (m_shown != card)
            return;
        m_state.end_notice();
        follow();
    };
    m_shell.after(notice_time, end_notice).keep();
}

void Overlay::show()
{
    auto const windows = find_window(m_shell);
    if (!windows || !m_shown)
        return;
    ++m_show_count;
    auto const start = Clock::now();
    auto const bounds = find_bounds(*windows);
    auto const found = Clock::now();
    if (bounds)
        windows->place(window, *bounds);
    else
        log_error(log_target, "Failed to place recording overlay: {}", bounds.error().full_text());
    auto const placed = Clock::now();
    windows->show(window);
    auto const place_time = duration_text(placed - found); // Size and position are set in one step.
    log_debug(log_target, "overlay '{}': set_size={} pos_calc={} set_pos={} show={}", enum_name(m_shown->mode),
        place_time, duration_text(found - start), place_time, duration_text(Clock::now() - placed));
    if (m_shown->notice)
        m_shell.emit_to(window, overlay_notice, *m_shown->notice);
    m_shell.emit(show_overlay, m_shown->mode);
}

// The page fades out first. A show that comes meanwhile keeps the window.
void Overlay::hide()
{
    if (!find_window(m_shell))
        return;
    m_shell.emit(hide_overlay);
    auto const hide_window = [this, shown = m_show_count] {
        if (m_show_count != shown)
            log_debug(log_target, "Skipping stale overlay hide: a newer session is showing the overlay");
        else if (auto const windows = find_window(m_shell))
            windows->hide(window);
    };
    m_shell.after(fade_out, hide_window).keep();
}

Result<Rectangle> Overlay::find_bounds(Windows const& windows) const
{
    auto const layout = windows.screen_layout();
    auto const monitor = monitor_under_cursor(layout);
    if (!monitor)
        return fail("failed to determine the monitor containing the cursor");
    auto const position = load_settings(m_shell).overlay_position;
    auto const bounds = overlay_bounds(*monitor, layout.text_scale, m_shown->mode, position);
    log_debug(log_target, "windows overlay bounds: x={} y={} width={} height={} scale={} text_scale={}", bounds.x,
        bounds.y, bounds.width, bounds.height, monitor->scale, layout.text_scale);
    return bounds;
}

void Overlay::place_again()
{
    m_shell.post_to_main([this] {
        auto const windows = find_window(m_shell);
        if (!windows || !m_shown) // The next show places it.
            return;
        if (auto const bounds = find_bounds(*windows))
            windows->place(window, *bounds);
        else
            log_error(log_target, "Failed to update recording overlay position: {}", bounds.error().full_text());
    });
}

void Overlay::show_again()
{
    m_shell.post_to_main([this] { show(); });
}

void Overlay::show_levels(std::span<float const> levels)
{
    if (!m_shows_dictation)
        return;
    auto const now = Clock::now().time_since_epoch();
    if (now - m_levels_shown_at.load() < between_levels)
        return;
    m_levels_shown_at = now;
    m_shell.emit_to(window, mic_level, { levels.begin(), levels.end() });
}

void set_overlay_enabled(Shell& shell, bool enabled)
{
    change(shell, [enabled](OverlayState& state) { state.set_enabled(enabled); });
}

void show_recording_overlay(Shell& shell, OverlayMode mode)
{
    change(shell, [mode](OverlayState& state) { state.show_dictation(mode); });
}

void hide_recording_overlay(Shell& shell, std::optional<Notice> problem)
{
    change(shell, [problem = std::move(problem)](OverlayState& state) { state.end_dictation(problem); });
}

void show_reader_card(Shell& shell) { change(shell, &OverlayState::show_reader); }

void hide_reader_card(Shell& shell) { change(shell, &OverlayState::end_reader); }

void show_overlay_notice(Shell& shell, Notice notice)
{
    change(shell, [notice = std::move(notice)](OverlayState& state) { state.show_notice(notice); });
}

void dismiss_overlay_notice(Shell& shell) { change(shell, &OverlayState::end_notice); }

void update_overlay_position(Shell& shell)
{
    if (auto const overlay = shell.find<Overlay>())
        overlay->place_again();
}

std::optional<Monitor> monitor_under_cursor(ScreenLayout const& screen)
{
    for (auto const& monitor : screen.monitors) {
        auto const& area = monitor.area;
        if (screen.cursor && screen.cursor->x >= area.x && screen.cursor->x < area.x + area.width
            && screen.cursor->y >= area.y && screen.cursor->y < area.y + area.height)
            return monitor;
    }
    return screen.monitors.empty() ? std::nullopt : std::optional { screen.monitors.front() };
}

Rectangle overlay_bounds(Monitor const& monitor, double text_scale, OverlayMode mode, OverlayPosition position)
{
    auto const is_live = mode == OverlayMode::Streaming || mode == OverlayMode::LiveNotice;
    auto const [width, height] = mode == OverlayMode::Reading ? std::pair { 440, 100 }
        : is_live                                             ? std::pair { 400, 120 }
                                                              : std::pair { 266, 50 };
    auto const& [area, scale] = monitor;
    // Larger text needs a larger window, but no larger margins.
    auto const enlarge
        = [&](int length) { return std::max(static_cast<int>(std::lround(length * text_scale * scale)), 1); };
    Rectangle bounds { 0, 0, enlarge(width), enlarge(height) };
    bounds.x = static_cast<int>(std::lround(area.x + (area.width - bounds.width) * 0.5));
    bounds.y = static_cast<int>(std::lround(
        position == OverlayPosition::Top ? area.y + 4 * scale : area.y + area.height - bounds.height - 40 * scale));
    return bounds;
}

}
