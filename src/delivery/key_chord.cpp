#include "src/delivery/key_chord.h"

#include <utility>

namespace sorvek {

static Result<> press(InputSimulator& simulator, Modifiers modifiers, Key key, char const* failure)
{
    auto pressed = simulator.press_chord(modifiers, key);
    return pressed ? std::move(pressed) : std::unexpected(pressed.error().with_context(failure));
}

Result<> press_paste_chord(InputSimulator& simulator, PasteMethod method)
{
    switch (method) {
    case PasteMethod::CtrlV:
        return press(simulator, Modifiers::CTRL_LEFT, Key::V, "Failed to click V key");
    case PasteMethod::ShiftInsert:
        return press(simulator, Modifiers::SHIFT_LEFT, Key::Insert, "Failed to click Insert key");
    case PasteMethod::CtrlShiftV:
        return press(simulator, Modifiers::CTRL_LEFT | Modifiers::SHIFT_LEFT, Key::V, "Failed to click V key");
    case PasteMethod::Direct:
    case PasteMethod::None:
    case PasteMethod::ExternalScript:
        break;
    }
    return fail("Invalid paste method for clipboard paste");
}

Result<> press_submit_chord(InputSimulator& simulator, AutoSubmitKey key)
{
    constexpr auto failure = "Failed to press Return key";
    switch (key) {
    case AutoSubmitKey::Enter:
        return press(simulator, no_modifiers, Key::Return, failure);
    case AutoSubmitKey::CtrlEnter:
        return press(simulator, Modifiers::CTRL_LEFT, Key::Return, failure);
    case AutoSubmitKey::CmdEnter:
        return press(simulator, Modifiers::CMD_LEFT, Key::Return, failure);
    }
    std::unreachable();
}

Result<> press_copy_chord(InputSimulator& simulator)
{
    return press(simulator, Modifiers::CTRL_LEFT, Key::Insert, "Failed to click Insert key");
}

}
