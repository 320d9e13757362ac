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
            // At these times, in milliseconds.
            std::vector<int> starts;
            bool is_still;     // The user does nothing between the first two.
            char const* kinds; // Press, Repeat, Unsure
        };
        Case const cases[] = {
            { "held too long", usual, { 0, 505, 535, 610, 640 }, true, "PRRRR" },
            { "just long enough to repeat once", usual, { 0, 505 }, true, "PR" },
            { "on a busy machine", usual, { 0, 600, 760, 720, 950 }, true, "PRRRR" },
            { "while the mouse moves", usual, { 0, 505, 540, 570 }, false, "PURR" },
            { "pressed twice quickly", usual, { 0, 180, 360 }, false, "PPP" },
            { "pressed again when a repeat would be due", usual, { 0, 510, 1400 }, false, "PUP" },
            { "held, and pressed again at once", usual, { 0, 500, 530, 830, 1330, 1360 }, true, "PRRPUR" },
            { "slow repeats", KeyRepeat { true, 1000ms, 400ms }, { 0, 600, 1605, 2010, 2405 }, false, "PPURR" },
            { "no repeats", KeyRepeat { false, 500ms, 30ms }, { 0, 500, 1000 }, false, "PPP" },
            { "nobody tells", {}, { 0, 600, 650, 1400 }, false, "PRRP" },
        };
        for (auto const& c : cases) {
            ShortcutStarts starts;
            std::string kinds;
            for (auto const ms : c.starts) {
                auto const at = Clock::time_point { 1h } + std::chrono::milliseconds { ms };
                kinds += "PRU"[static_cast<int>(starts.note("transcribe", at, c.repeat).kind)];
                if (c.is_still && kinds == "P")
                    starts.note_stillness(at);
            }
            EXPECT_EQ(kinds, c.kinds) << c.name;
        }
        Clock::time_point const press { 1h };
        ShortcutStarts starts;
        starts.note("transcribe", press, usual);
        EXPECT_EQ(starts.note("read_aloud", press + 20ms, usual).kind, ShortcutStarts::Kind::Press);
        EXPECT_EQ(starts.note("read_aloud", press + 520ms, usual).kind, ShortcutStarts::Kind::Unsure);
        starts.note_stillness(press + 20ms); // told late
        EXPECT_EQ(starts.last().kind, ShortcutStarts::Kind::Repeat);
    }

}
}
