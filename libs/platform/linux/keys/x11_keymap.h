#pragma once
#include "libs/base/error.h"
#include "libs/platform/keys.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

struct xkb_keymap;
struct xkb_state;

namespace sorvek {

// What the keys of the current layout are to the user, by the X server's codes for them.
//
//     if (auto const keymap = read_x11_keymap())
//         press(keymap->code_of(Key::V));
struct X11Keymap {
    struct Meaning {
        Modifiers modifier {}; // one, or none
        std::optional<Key> key;
        bool operator==(Meaning const&) const = default;
    };
    std::array<Meaning, 256> keys; // by code
    // What X's state says while a modifier key is down, by the bit of the Modifiers. Both sides may have the same.
    std::array<std::uint16_t, 9> state_bits {};
    std::uint16_t num_lock = 0; // its bit in X's state
    bool has_one_v = false;     // One key is V for applications, whichever of the layouts is on.
    // Codes without any symbol: text that the layout lacks can be typed with them.
    std::vector<std::uint8_t> free_codes;
    // One more such code, which means nothing to any application. 0: none is left.
    std::uint8_t menu_mask = 0;

    std::uint16_t state_of(Modifiers held) const;
    std::optional<std::uint8_t> code_of(Key) const;
    std::optional<std::uint8_t> code_of(Modifiers one) const;
    // Those among the keys that are down, one bit for each code as in X's QueryKeymap.
    Modifiers modifiers_among(std::span<std::uint8_t const, 32> keys_down) const;

    bool operator==(X11Keymap const&) const = default;
};

// These two take some milliseconds.
Result<X11Keymap> read_x11_keymap();
// Also which of the layouts is switched on, and whether CapsLock is.
struct UnrefXkbState {
    void operator()(xkb_state*) const;
};
Result<std::unique_ptr<xkb_state, UnrefXkbState>> read_xkb_state();

X11Keymap to_x11_keymap(xkb_keymap*);

}
