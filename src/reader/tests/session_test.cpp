#include "src/reader/session.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

std::string text_of(std::vector<ReadingStep> const& steps)
{
    static constexpr char const* names[] = { "make", "play", "silence", "pause", "resume", "end" };
    std::string text;
    for (auto const& step : steps) {
        text += text.empty() ? "" : ", ";
        text += names[step.kind];
        if (step.kind == ReadingStep::Make || step.kind == ReadingStep::Play)
            text += " " + std::to_string(step.sentence);
    }
    return text;
}

TEST(ReadingSession, SaysWhatIsNext)
{
    using namespace reading_event;
    struct Step {
        ReadingEvent event;
        char const* steps;
    };
    struct Case {
        char const* name;
        std::size_t sentences;
        std::vector<Step> steps; // after "make 0"
    };
    Case const cases[] = {
        { "to the end", 2,
            { { Made { 0 }, "play 0, make 1" }, { Made { 1 }, "" }, { Heard {}, "play 1" }, { Heard {}, "end" } } },
        { "three sentences are made ahead", 9,
            { { Made { 0 }, "play 0, make 1" }, { Made { 1 }, "make 2" }, { Made { 2 }, "make 3" }, { Made { 3 }, "" },
                { Heard {}, "play 1, make 4" } } },
        { "the voice is slow", 2, { { Made { 0 }, "play 0, make 1" }, { Heard {}, "" }, { Made { 1 }, "play 1" } } },
        { "paused", 2,
            { { Made { 0 }, "play 0, make 1" }, { TogglePause {}, "pause" }, { Made { 1 }, "" }, { Pause {}, "" },
                { TogglePause {}, "resume" }, { Heard {}, "play 1" } } },
        { "paused before anything is heard", 2,
            { { Pause {}, "" }, { Made { 0 }, "" }, { TogglePause {}, "play 0, make 1" } } },
        { "on: the wanted sentence is the next one made", 9,
            { { Move { 1 }, "" }, { Move { 1 }, "" }, { Move { 1 }, "" }, { Made { 0 }, "make 3" },
                { Made { 3 }, "play 3, make 4" } } },
        { "back and on at the ends", 2,
            { { Made { 0 }, "play 0, make 1" }, { Move { -1 }, "silence, play 0" }, { Made { 1 }, "" },
                { Move { 1 }, "silence, play 1" }, { Move { 1 }, "silence, play 1" } } },
        { "moved while paused", 3,
            { { Made { 0 }, "play 0, make 1" }, { TogglePause {}, "pause" }, { Move { 1 }, "silence" },
                { Made { 1 }, "" }, { TogglePause {}, "play 1, make 2" } } },
        { "another voice from the next sentence on", 2,
            { { Made { 0 }, "play 0, make 1" }, { Made { 1 }, "" }, { NewVoice {}, "make 1" }, { Heard {}, "" },
                { Made { 1 }, "play 1" } } },
        { "heard just after a jump", 3,
            { { Made { 0 }, "play 0, make 1" }, { Move { 2 }, "silence" }, { Heard {}, "" } } },
    };
    for (auto const& c : cases) {
        ReadingSession session { c.sentences };
        EXPECT_EQ(text_of(session.begin()), "make 0") << c.name;
        for (std::size_t i = 0; i < c.steps.size(); ++i)
            EXPECT_EQ(text_of(session.handle(c.steps[i].event)), c.steps[i].steps) << c.name << ", event " << i;
    }
    EXPECT_EQ(text_of(ReadingSession { 1, true }.begin()), "");
}

}
