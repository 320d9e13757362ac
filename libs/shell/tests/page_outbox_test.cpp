#include "libs/shell/page_outbox.h"

#include "libs/shell/shell.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

TEST(PageOutbox, HoldsWhatAPageWouldMissWhileItLoads)
{
    PageOutbox outbox;
    auto const add = [&](std::string name, std::string json) { outbox.add({ std::move(name), std::move(json), {} }); };
    add("show-overlay", R"("recording")");
    add("settings-changed", "{}");
    add("mic-level", "[1]");
    outbox.listen("show-overlay");
    outbox.listen("mic-level");
    EXPECT_EQ(outbox.take(), "");
    outbox.set_ready();
    add("mic-level", "[2]");
    EXPECT_EQ(outbox.take(), R"([["show-overlay","recording"],["mic-level",[2]]])");
    EXPECT_EQ(outbox.take(), "");

    // What hadn't been sent when the page died isn't lost either.
    add("show-overlay", R"("streaming")");
    outbox.restart();
    add("show-overlay", R"("transcribing")");
    outbox.set_ready();
    outbox.listen("show-overlay");
    EXPECT_EQ(outbox.take(), R"([["show-overlay","streaming"],["show-overlay","transcribing"]])");
    outbox.unlisten("show-overlay");
    add("show-overlay", "null");
    EXPECT_EQ(outbox.take(), "");
}

}
