#include "src/desktop/overlay.h"

#include "libs/base/log.h"
#include "libs/base/text.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto log_target = "tarvo_app_lib::overlay";
    constexpr std::string_view window = "recording_overlay";
    constexpr auto fade_out = 300ms;
    constexpr auto notice_time = 4s;
    constexpr Clock::duration between_levels = 33ms;

    std::atomic<bool> OVERLAY_ENABLED { false };
    // A dictation that runs has the overlay, and its card shows live text. Each hide clears both, a notice the first.
    std::atomic<bool> OVERLAY_ACTIVE { false };
    std::atomic<bool> OVERLAY_LIVE { false };

    // Everything below belongs to the main thread. Shows and hides from all threads meet in its queue, so that none can
    // overtake another.
    std::uint64_t OVERLAY_SHOW_COUNT = 0;
    std::uint64_t OVERLAY_NOTICE_SHOW_COUNT = std::numeric_limits<std::uint64_t>::max(); // of the last notice
    OverlayMode g_mode = OverlayMode::Recording;                                         // the last one shown
    bool g_is_shown = false;
    bool g_is_reading = false; // The reader wants its card.

    bool shows_dictation()
    {
        using enum OverlayMode;
        return g_is_shown && g_mode != Reading && g_mode != OverlayMode::Notice && g_mode != LiveNotice;
    }

    std::shared_ptr<Windows> find_window(Shell& shell)
    {
        auto windows = shell.find<Windows>();
        if (!windows)
            return nullptr;
        auto const labels = windows->labels();
        return std::ranges::find(labels, window) == labels.end() ? nullptr : windows;
    }

    Result<Rectangle> find_bounds(Shell& shell, Windows const& windows)
    {
        auto const layout = windows.screen_layout();
        auto const monitor = monitor_under_cursor(layout);
        if (!monitor)
            return fail("failed to determine the monitor containing the cursor");
        auto const position = load_settings(shell).overlay_position;
        auto const bounds = overlay_bounds(*monitor, layout.text_scale, g_mode, position);
        log_debug(log_target, "windows overlay bounds: x={} y={} width={} height={} scale={} text_scale={}", bounds.x,
            bounds.y, bounds.width, bounds.height, monitor->scale, layout.text_scale);
        return bounds;
    }

    void show_now(Shell& shell, OverlayMode mode)
    {
        auto const windows = find_window(shell);
        if (!windows)
            return;
        ++OVERLAY_SHOW_COUNT;
        g_mode = mode;
        g_is_shown = true;
        auto const start = Clock::now();
        auto const bounds = find_bounds(shell, *windows);
        auto const found = Clock::now();
        if (bounds)
            windows->place(window, *bounds);
        else
            log_error(log_target, "Failed to place recording overlay: {}", bounds.error().full_text());
        auto const placed = Clock::now();
        windows->show(window);
        auto const place_time = duration_text(placed - found); // Size and position are set in one step.
        log_debug(log_target, "overlay '{}': set_size={} pos_calc={} set_pos={} show={}", enum_name(mode), place_time,
            duration_text(found - start), place_time, duration_text(Clock::now() - placed));
        shell.emit(show_overlay, mode);
    }

    // The page fades out first. A show that comes meanwhile keeps the window.
    void hide_now(Shell& shell)
    {
        if (g_is_reading)
            return show_now(shell, OverlayMode::Reading);
        g_is_shown = false;
        if (!find_window(shell))
            return;
        shell.emit(hide_overlay);
        auto const hide = [&shell, shown = OVERLAY_SHOW_COUNT] {
            if (OVERLAY_SHOW_COUNT != shown)
                log_debug(log_target, "Skipping stale overlay hide: a newer session is showing the overlay");
            else if (auto const windows = find_window(shell))
                windows->hide(window);
        };
        shell.after(fade_out, hide).keep();
    }

    // Leaves alone what a dictation has said meanwhile that waits to be shown.
    void hide_notice(Shell& shell)
    {
        if (OVERLAY_SHOW_COUNT != OVERLAY_NOTICE_SHOW_COUNT)
            return;
        if (!OVERLAY_ACTIVE)
            OVERLAY_LIVE = false;
        hide_now(shell);
    }
}

void set_overlay_enabled(bool enabled) { OVERLAY_ENABLED = enabled; }
bool overlay_enabled() { return OVERLAY_ENABLED; }
bool overlay_shows_dictation() { return OVERLAY_ACTIVE; }

template<>
Type const& type_of<OverlayMode>()
{
    using enum OverlayMode;
    static constexpr EnumName names[] = {
        { "recording", Recording },
        { "streaming", Streaming, "Records, and shows live text." },
        { "transcribing", Transcribing },
        { "processing", Processing, "A language model rewrites the text." },
        { "notice", Notice },
        { "live_notice", LiveNotice, "In the larger card of live text." },
        { "reading", Reading },
    };
    static constexpr Type type = enumeration<OverlayMode>("OverlayMode", "What the overlay shows.", names);
    return type;
}

void show_recording_overlay(Shell& shell, OverlayMode mode)
{
    OVERLAY_ACTIVE = true;
    OVERLAY_LIVE = mode == OverlayMode::Streaming;
    shell.post_to_main([&shell, mode] { show_now(shell, mode); });
}

void show_reader_card(Shell& shell)
{
    shell.post_to_main([&shell] {
        g_is_reading = true;
        if (!shows_dictation())
            show_now(shell, OverlayMode::Reading);
    });
}

void hide_reader_card(Shell& shell)
{
    shell.post_to_main([&shell] {
        g_is_reading = false;
        if (g_mode == OverlayMode::Reading)
            hide_now(shell);
    });
}

void hide_recording_overlay(Shell& shell)
{
    OVERLAY_ACTIVE = false;
    OVERLAY_LIVE = false;
    shell.post_to_main([&shell] { hide_now(shell); });
}

void update_overlay_position(Shell& shell)
{
    shell.post_to_main([&shell] {
        auto const windows = find_window(shell);
        if (!windows)
            return;
        if (auto const bounds = find_bounds(shell, *windows))
            windows->place(window, *bounds);
        else
            log_error(log_target, "Failed to update recording overlay position: {}", bounds.error().full_text());
    });
}

void show_overlay_notice(Shell& shell, Notice const& notice)
{
    if (!OVERLAY_ENABLED)
        return hide_recording_overlay(shell);
    OVERLAY_ACTIVE = false;
    auto const mode = OVERLAY_LIVE ? OverlayMode::LiveNotice : OverlayMode::Notice;
    shell.post_to_main([&shell, mode, notice] {
        shell.emit_to(window, overlay_notice, notice);
        show_now(shell, mode);
        OVERLAY_NOTICE_SHOW_COUNT = OVERLAY_SHOW_COUNT;
        auto const hide = [&shell, shown = OVERLAY_SHOW_COUNT] {
            if (OVERLAY_SHOW_COUNT == shown)
                hide_notice(shell);
        };
        shell.after(notice_time, hide).keep();
    });
}

void dismiss_overlay_notice(Shell& shell)
{
    shell.post_to_main([&shell] { hide_notice(shell); });
}

void emit_mic_level(Shell& shell, std::span<float const> levels)
{
    static std::atomic<Clock::duration> last_emit {};
    if (!OVERLAY_ENABLED)
        return;
    auto const now = Clock::now().time_since_epoch();
    if (now - last_emit.load() < between_levels)
        return;
    last_emit = now;
    shell.emit_to(window, mic_level, { levels.begin(), levels.end() });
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
