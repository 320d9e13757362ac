#pragma once
#include "libs/base/error.h"

#include <cstdint>
#include <memory>
#include <span>

namespace sorvek {

// Presses keys for whichever Wayland window has the focus, where the compositor lets programs have keyboards of their
// own: wlroots, by zwp_virtual_keyboard_v1. What the user holds on theirs changes nothing. One thread at a time.
class VirtualKeyboard {
public:
    // Fails with Unavailable where the compositor has no such keyboards.
    static Result<std::unique_ptr<VirtualKeyboard>> open();
    ~VirtualKeyboard();

    // Presses the keys in this order and releases them in the other one. X11's codes, by the X server's layout. Returns
    // once the compositor has them; fails with Unavailable when it is gone.
    Result<> press(std::span<std::uint8_t const> codes);

private:
    struct Impl;
    explicit VirtualKeyboard(std::unique_ptr<Impl>);
    std::unique_ptr<Impl> const m_impl;
};

}
