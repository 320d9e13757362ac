#include "src/desktop/overlay.h"

#include "libs/platform/fake/store_file.h"
#include "libs/shell/fake/desktop.h"
#include "src/desktop/dictation_display.h"

#include <thread>

#include <gmock/gmock.h>

using namespace sorvek;
using namespace std::chrono_literals;

namespace {

TEST(Overlay, StandsOnTheMonitorUnderTheCursor)
{
    using enum OverlayPosition;
    using Mode = OverlayMode;
    Monitor const first { { 0, 0, 1920, 1080 } };
    Monitor const second { { 1920, -200, 2560, 1440 }, 1.5 };
    struct Case {
        char const* name;
        std::vector<Monitor> monitors;
        std::optional<Point> cursor;
        double text_scale;
        OverlayMode mode;
        OverlayPosition position;
        Rectangle bounds;
    };
    Case const cases[] = {
        { "a dictation", { first, second }, Point { 10, 10 }, 1, Mode::Recording, Bottom, { 827, 990, 266, 50 } },
        { "live text at the top", { first }, Point { 10, 10 }, 1, Mode::Streaming, Top, { 760, 4, 400, 120 } },
        { "no cursor", { first, second }, {}, 1, Mode::LiveNotice, Bottom, { 760, 920, 400, 120 } },
        { "cursor on no monitor", { first, second }, Point { 0, 1080 }, 1, Mode::Recording, Bottom,
            { 827, 990, 266, 50 } },
        { "first pixel of another one", { first, second }, Point { 1920, 0 }, 1, Mode::Reading, Bottom,
            { 2870, 1030, 660, 150 } },
        { "large text, same margin", { second }, Point { 1920, 0 }, 2, Mode::Notice, Top, { 2801, -194, 798, 150 } },
    };
    for (auto const& c : cases) {
        auto const monitor = monitor_under_cursor({ c.monitors, c.cursor, c.text_scale });
        EXPECT_EQ(overlay_bounds(*monitor, c.text_scale, c.mode, c.position), c.bounds) << c.name;
    }
    EXPECT_FALSE(monitor_under_cursor({}));
}

// One event after the other, and what the card shows then.
TEST(Overlay, ShowsWhatCountsMost)
{
    struct Step {
        char const* event;
        char const* card;
    };
    struct Case {
        char const* name;
        std::vector<Step> steps;
    };
    Case const cases[] = {
        { "a dictation", { { "record", "recording" }, { "work", "transcribing" }, { "end", "" } } },
        { "its problem", { { "record", "recording" }, { "fail", "notice" }, { "4 s", "" } } },
        { "beside its live text", { { "stream", "streaming" }, { "fail", "live_notice" }, { "tell", "live_notice" } } },
        { "which is gone after that",
            { { "stream", "streaming" }, { "fail", "live_notice" }, { "read", "reading" }, { "tell", "notice" },
                { "4 s", "reading" } } },
        { "the next dictation ends a notice for good",
            { { "fail", "" }, { "tell", "notice" }, { "record", "recording" }, { "end", "" } } },
        { "other notices leave a dictation alone",
            { { "record", "recording" }, { "tell", "recording" }, { "4 s", "recording" }, { "end", "" } } },
        { "the reader makes way, and comes back",
            { { "work", "transcribing" }, { "read", "transcribing" }, { "fail", "notice" }, { "4 s", "reading" },
                { "record", "recording" }, { "end reading", "recording" }, { "end", "" } } },
        { "who reads something has seen the notice", { { "tell", "notice" }, { "read", "reading" } } },
        { "who wants none has the reader's alone",
            { { "record", "recording" }, { "none", "" }, { "fail", "" }, { "read", "reading" }, { "tell", "reading" },
                { "record", "reading" }, { "some", "recording" } } },
        { "a notice that nobody wanted doesn't come later", { { "tell", "notice" }, { "none", "" }, { "some", "" } } },
    };
    for (auto const& c : cases) {
        OverlayState state { true };
        std::map<std::string_view, std::function<void()>> const events {
            { "record", [&] { state.show_dictation(OverlayMode::Recording); } },
            { "stream", [&] { state.show_dictation(OverlayMode::Streaming); } },
            { "work", [&] { state.show_dictation(OverlayMode::Transcribing); } },
            { "end", [&] { state.end_dictation(); } },
            { "fail", [&] { state.end_dictation(Notice {}); } },
            { "tell", [&] { state.show_notice({}); } },
            { "4 s", [&] { state.end_notice(); } },
            { "read", [&] { state.show_reader(); } },
            { "end reading", [&] { state.end_reader(); } },
            { "none", [&] { state.set_enabled(false); } },
            { "some", [&] { state.set_enabled(true); } },
        };
        for (auto const& step : c.steps) {
            events.at(step.event)();
            auto const card = state.card();
            EXPECT_EQ(card ? enum_name(card->mode) : "", step.card) << c.name << ", " << step.event;
        }
    }
}

class OverlayWindow : public testing::Test {
protected:
    OverlayWindow()
    {
        shell.manage(fake_settings_store());
        shell.manage<Windows>(windows);
        shell.manage(overlay);
    }
    // The events for pages until `time` after the first turn, however long a busy machine takes for that one.
    std::vector<std::string> run(Clock::duration time, std::move_only_function<void()> setup)
    {
        std::vector<std::string> events;
        auto const watching = shell.watch_events([&](ShellEvent const& e) { events.push_back(e.name + " " + e.json); });
        Registration end;
        shell.run([&] {
            setup();
            shell.post_to_main(
                [&] { end = shell.after(time, [&] { shell.post_to_main([&] { shell.request_exit(0); }); }); });
        });
        return events;
    }
    bool is_visible() const { return windows->visible.contains("recording_overlay"); }

    std::shared_ptr<FakeWindows> windows = std::make_shared<FakeWindows>();
    Shell shell;
    std::shared_ptr<Overlay> overlay = std::make_shared<Overlay>(shell, true);
};

TEST_F(OverlayWindow, StaysForWhoeverShowsItLast)
{
    Notice const notice { NoticeCode::NoMicrophone, NoticeLevel::Error, NoticeSource::Dictation, {} };
    EXPECT_THAT(run(400ms,
                    [&] {
                        show_recording_overlay(shell, OverlayMode::Streaming);
                        hide_recording_overlay(shell);
                        show_recording_overlay(shell, OverlayMode::Streaming);
                        show_recording_overlay(shell, OverlayMode::Streaming); // the next one's
                        hide_recording_overlay(shell, notice);
                        show_overlay_notice(shell, notice); // has its own four seconds
                        dismiss_overlay_notice(shell);
                        dismiss_overlay_notice(shell);
                        show_recording_overlay(shell, OverlayMode::Recording);
                    }),
        testing::ElementsAre(R"(show-overlay "streaming")", "hide-overlay null", R"(show-overlay "streaming")",
            R"(show-overlay "streaming")",
            R"(overlay-notice {"code":"NoMicrophone","level":"error","source":"dictation","detail":null,"reason":null})",
            R"(show-overlay "live_notice")", testing::StartsWith("overlay-notice"), R"(show-overlay "live_notice")",
            "hide-overlay null", R"(show-overlay "recording")"));
    EXPECT_TRUE(is_visible());

    // The last show may still wait in the queue when another thread hides it.
    run(400ms, [&] {
        show_recording_overlay(shell, OverlayMode::Transcribing);
        std::jthread { [&] { hide_recording_overlay(shell); } };
    });
    EXPECT_FALSE(is_visible());
}

TEST_F(OverlayWindow, FollowsMonitorsAndStartsOfItsPage)
{
    auto const change_monitor = [&] {
        windows->layout.monitors = { { .area = { 0, 0, 1280, 720 } } };
        overlay->place_again();
        overlay->show_again();
    };
    EXPECT_THAT(run(20ms, change_monitor), testing::IsEmpty());
    EXPECT_FALSE(is_visible());
    EXPECT_THAT(run(20ms,
                    [&] {
                        show_reader_card(shell);
                        shell.post_to_main(change_monitor);
                    }),
        testing::ElementsAre(R"(show-overlay "reading")", R"(show-overlay "reading")"));
    EXPECT_EQ(windows->overlay_place, (Rectangle { 420, 580, 440, 100 }));
}

// The dictation's own end says what became of it.
TEST_F(OverlayWindow, BelongsToTheDictationThatBeganLast)
{
    auto const store = std::make_shared<NoticeStore>();
    shell.manage(store);
    Notice const model { NoticeCode::ModelLoadFailed, NoticeLevel::Error, NoticeSource::Dictation, {} };
    Notice const file { NoticeCode::FileTranscriptionFailed, NoticeLevel::Error, NoticeSource::File, {} };
    auto const cards = [&](auto setup) {
        auto events = run(20ms, setup);
        std::erase_if(events, [](auto const& event) { return event.starts_with("notices-changed"); });
        return events;
    };
    DictationCard first { shell }, second { shell }, cancelled { shell };
    EXPECT_THAT(cards([&] {
        first.begin(DictationState::Recording);
        tell_user(shell, model);
        second.begin(DictationState::Recording, &first);
        first.show(DictationState::Processing);
        first.end(file);
        cancelled.end();
        cancelled.begin(DictationState::Recording, &second);
    }),
        testing::ElementsAre(R"(show-overlay "recording")", R"(show-overlay "recording")"));
    EXPECT_EQ(store->notices().size(), 2u);
    EXPECT_THAT(cards([&] {
        second.end();
        tell_user(shell, file);
        tell_user(shell, model);
    }),
        testing::ElementsAre("hide-overlay null", testing::StartsWith("overlay-notice"), R"(show-overlay "notice")"));
}

TEST_F(OverlayWindow, HearsLevelsWhileADictationHasIt)
{
    std::vector const levels { 0.5f, std::numeric_limits<float>::quiet_NaN() };
    EXPECT_THAT(run(20ms,
                    [&] {
                        overlay->show_levels(levels);
                        show_recording_overlay(shell, OverlayMode::Recording);
                        shell.post_to_main([&] {
                            overlay->show_levels(levels);
                            overlay->show_levels(levels); // too soon for another frame
                        });
                    }),
        testing::ElementsAre(R"(show-overlay "recording")", "mic-level [0.5,null]"));
}

}
