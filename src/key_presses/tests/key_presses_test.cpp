#include "src/key_presses/key_presses.h"

#include "libs/platform/fake/text_field.h"

#include <gmock/gmock.h>

using namespace sorvek;
using namespace std::chrono_literals;

namespace {

TEST(KeyPresses, WaitUntilNoKeyIsDown)
{
    constexpr auto for_ever = std::numeric_limits<int>::max();
    std::stop_source cancelled;
    cancelled.request_stop();
    struct Case {
        char const* name;
        int held_keys_looks;
        KeyPresses::Wait wait;
        std::optional<Error::Kind> failure;
    };
    Case const cases[] = {
        { "let go in time", 3, { .limit = 1min }, {} },
        { "never", for_ever, { .limit = 30ms }, Error::Kind::TimedOut },
        { "held for a dictation that takes longer than the limit", 10,
            { .limit = 0ms, .is_paused = [looks = 10]() mutable { return looks-- > 0; } }, {} },
        { "held on after it", for_ever, { .limit = 30ms, .is_paused = [looks = 3]() mutable { return looks-- > 0; } },
            Error::Kind::TimedOut },
        { "cancelled", for_ever, { .limit = 1min, .cancelled = cancelled.get_token() }, Error::Kind::Cancelled },
    };
    for (auto const& c : cases) {
        SCOPED_TRACE(c.name);
        auto const field = std::make_shared<FakeTextField>();
        field->held_keys_looks = c.held_keys_looks;
        Shell shell;
        shell.manage<InputSimulator>(std::make_shared<FakeInputSimulator>(field));
        auto const pressed = KeyPresses { shell, c.wait }.press_paste_chord(PasteMethod::CtrlV);
        EXPECT_EQ(pressed ? std::nullopt : std::optional { pressed.error().kind }, c.failure);
        EXPECT_EQ(field->steps.size(), pressed ? 1 : 0);
    }
}

TEST(KeyPresses, NeedADesktop)
{
    Shell shell;
    auto const press = [&] { return KeyPresses { shell, { .limit = 1min } }.press_copy_chord(); };
    EXPECT_FALSE(initialize_input_simulator(shell));
    bool is_allowed = false;
    shell.manage(std::make_shared<CreateInputSimulator>([&]() -> Result<std::shared_ptr<InputSimulator>> {
        if (!is_allowed)
            return fail("not allowed");
        return std::make_shared<FakeInputSimulator>(std::make_shared<FakeTextField>());
    }));
    EXPECT_FALSE(initialize_input_simulator(shell));
    EXPECT_EQ(press().error().kind, Error::Kind::Unavailable);
    is_allowed = true;
    EXPECT_TRUE(initialize_input_simulator(shell));
    auto const simulator = shell.find<InputSimulator>();
    EXPECT_TRUE(press());
    EXPECT_TRUE(initialize_input_simulator(shell)); // Pages call it at each of their starts.
    EXPECT_EQ(shell.find<InputSimulator>(), simulator);
}

}
