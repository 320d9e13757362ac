#pragma once
#include <memory>

#include <xkbcommon/xkbcommon.h>

namespace sorvek {

struct UnrefXkbKeymap {
    void operator()(xkb_keymap* keymap) const { xkb_keymap_unref(keymap); }
};

// The layout that `setxkbmap -layout LAYOUT -option OPTIONS` sets.
inline std::unique_ptr<xkb_keymap, UnrefXkbKeymap> xkb_layout(char const* layout, char const* options = "")
{
    auto* const context = xkb_context_new(XKB_CONTEXT_NO_FLAGS);
    xkb_rule_names const names {
        .rules = "evdev", .model = "pc105", .layout = layout, .variant = "", .options = options
    };
    auto* const keymap = xkb_keymap_new_from_names(context, &names, XKB_KEYMAP_COMPILE_NO_FLAGS);
    xkb_context_unref(context);
    return std::unique_ptr<xkb_keymap, UnrefXkbKeymap> { keymap };
}

}
