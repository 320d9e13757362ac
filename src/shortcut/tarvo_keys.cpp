#include "src/shortcut/tarvo_keys.h"

#include "libs/key_hook/hotkey.h"
#include "libs/shell/shell.h"

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::shortcut::tarvo_keys";

Result<std::shared_ptr<TarvoKeysState>> TarvoKeysState::start(Shell& shell, ShortcutListener listener)
{
    auto const open_keyboard = shell.find<OpenKeyboard>();
    auto keyboard = open_keyboard ? (*open_keyboard)() : fail(Error::Kind::Unavailable, "there is no desktop");
    if (!keyboard)
        return std::unexpected(keyboard.error());
    auto manager = HotkeyManager::start(std::move(*keyboard));
    if (!manager)
        return std::unexpected(manager.error());
    return std::shared_ptr<TarvoKeysState> { new TarvoKeysState { shell, std::move(listener), std::move(*manager) } };
}

TarvoKeysState::TarvoKeysState(Shell& shell, ShortcutListener listener, std::unique_ptr<HotkeyManager> manager)
    : m_shell(shell)
    , m_listener(std::move(listener))
    , m_manager(std::move(manager))
{
}

Result<> TarvoKeysState::register_key_hook_binding(ShortcutBinding const& binding)
{
    return m_manager->run([&]() -> Result<> {
        auto const& shortcut = binding.current_binding;
        auto const hotkey = parse_hotkey(shortcut);
        if (!hotkey)
            return std::unexpected(hotkey.error().with_context(fmt::format("Failed to parse hotkey '{}'", shortcut)));
        auto added = m_manager->add(*hotkey, [this, id = binding.id, shortcut](bool is_pressed) {
            log_debug(log_target, "tarvo-keys event: binding={}, hotkey={}, state={}", id, shortcut,
                is_pressed ? "Pressed" : "Released");
            m_listener(m_shell, id, shortcut, is_pressed);
        });
        if (!added)
            return std::unexpected(added.error().with_context("Failed to register hotkey"));
        m_registered.insert_or_assign(binding.id, std::move(*added));
        log_debug(log_target, "Registered tarvo-keys shortcut: {} -> {}", binding.id, hotkey_text(*hotkey));
        return {};
    });
}

Result<> TarvoKeysState::unregister_key_hook_binding(std::string const& binding_id)
{
    return m_manager->run([&]() -> Result<> {
        if (m_registered.erase(binding_id) > 0)
            log_debug(log_target, "Unregistered tarvo-keys shortcut: {}", binding_id);
        return {};
    });
}

}
