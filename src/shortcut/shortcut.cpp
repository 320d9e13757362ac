#include "src/shortcut/shortcut.h"

namespace sorvek {

Result<> init_key_hook_shortcuts(Shell&)
{
    return fail(Error::Kind::Unavailable, "Failed to create HotkeyManager: this build has no key hook");
}

Result<> register_binding(Shell&, ShortcutBinding const&)
{
    return fail(Error::Kind::Unavailable, "TarvoKeysState not initialized");
}

Result<> unregister_binding(Shell&, ShortcutBinding const&)
{
    return fail(Error::Kind::Unavailable, "TarvoKeysState not initialized");
}

}
