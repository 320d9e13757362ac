#include "src/shortcut/shortcut_starts.h"

#include <gtest/gtest.h>

namespace sorvek {

using namespace std::chrono_literals;

namespace {

    TEST(ShortcutStarts, TellsNewPressesFromHeldKeys)
    {
        using KeyRepeat = DesktopShortcuts::KeyRepeat;
        KeyRepeat const usual { .delay = 500ms, .interval = 30ms };
        struct Case {
            char const* name;
            std::optional<KeyRepeat> repeat;
            std::vector<int> starts; // in milliseconds
            int held_until;          // since the first one, as far as the desktop tells
            char const* kinds;       // Press, Repeat, Unsure
        };
        Case const cases[] = {
            { "held too long", usual, { 0, 505, 535, 610, 640 }, 490, "PRRRR" },
            { "just long enough to repeat once", usual, { 0, 505 }, 490, "PR" },
            { "on a busy machine", usual, { 0, 800, 960, 920, 1200 }, 780, "PRRRR" },
            { "heard late", usual, { 0, 300, 330 }, 290, "PRR" },
            { "while the mouse moves", usual, { 0, 505, 540, 570 }, 0, "PURR" },
            { "pressed twice quickly", usual, { 0, 180, 340 }, 0, "PPP" },
            { "pressed again when a repeat would be due", usual, { 0, 510, 1400 }, 0, "PUP" },
            { "held, and pressed again at once", usual, { 0, 500, 530, 830, 1330, 1360 }, 490, "PRRPUR" },
            { "slow repeats", KeyRepeat { true, 1000ms, 400ms }, { 0, 600, 1605, 2010, 2405 }, 0, "PPURR" },
            { "no repeats", KeyRepeat { false, 500ms, 30ms }, { 0, 500, 1000 }, 0, "PPP" },
            { "nobody tells", {}, { 0, 600, 650, 1400 }, 0, "PRRP" },
        };
        Clock::time_point const press { 1h };
        for (auto const& c : cases) {
            ShortcutStarts starts;
            std::string kinds;
            for (auto const ms : c.starts) {
                auto const start = starts.note("transcribe", press + std::chrono::milliseconds { ms }, c.repeat);
                kinds += "PRU"[std::to_underlying(start.kind)];
                if (ms == 0 && c.held_until > 0)
                    starts.note_held(press, press + std::chrono::milliseconds { c.held_until });
            }
            EXPECT_EQ(kinds, c.kinds) << c.name;
        }
        ShortcutStarts starts;
        starts.note("transcribe", press, usual);
        EXPECT_EQ(starts.note("read_aloud", press + 20ms, usual).kind, ShortcutStarts::Kind::Press);
        EXPECT_EQ(starts.note("read_aloud", press + 520ms, usual).kind, ShortcutStarts::Kind::Unsure);
        starts.note_held(press + 20ms, press + 500ms); // told late
        EXPECT_EQ(starts.last().kind, ShortcutStarts::Kind::Repeat);
        starts.note_action(press + 520ms, press + 600ms);
        EXPECT_EQ(starts.note("read_aloud", press + 690ms, usual).kind, ShortcutStarts::Kind::Repeat); // a late one
        EXPECT_EQ(starts.note("read_aloud", press + 950ms, usual).kind, ShortcutStarts::Kind::Press);
    }

}
}
