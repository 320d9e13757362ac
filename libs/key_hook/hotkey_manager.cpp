#include "libs/key_hook/hotkey_manager.h"

#include "libs/base/log.h"
#include "libs/key_hook/hotkey.h"

#include <algorithm>

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::shortcut::tarvo_keys";

Result<std::unique_ptr<HotkeyManager>> HotkeyManager::start(std::unique_ptr<Keyboard> keyboard)
{
    auto [sender, receiver] = make_channel<Request>();
    std::unique_ptr<HotkeyManager> manager { new HotkeyManager { std::move(keyboard), std::move(sender) } };
    auto thread = start_thread(
        "hotkeys", [&manager = *manager, receiver = std::move(receiver)](std::stop_token const& stop) mutable {
            manager.listen(stop, std::move(receiver));
        });
    if (!thread)
        return std::unexpected(thread.error());
    manager->m_thread = std::move(*thread);
    return manager;
}

HotkeyManager::HotkeyManager(std::unique_ptr<Keyboard> keyboard, Sender<Request> requests)
    : m_keyboard(std::move(keyboard))
    , m_requests(std::move(requests))
{
}

HotkeyManager::~HotkeyManager()
{
    m_thread.request_stop();
    m_keyboard->wake();
}

Result<Registration> HotkeyManager::add(Hotkey const& hotkey, Handler handler)
{
    HotkeyId id {};
    auto const added = run([&]() -> Result<> {
        auto const registered = m_registry.add(hotkey);
        if (!registered)
            return std::unexpected(registered.error());
        id = *registered;
        m_handlers[id] = std::move(handler);
        if (!m_keyboard->swallow(m_registry.hotkeys()) && std::ranges::find(m_shared, hotkey) == m_shared.end()) {
            m_shared.push_back(hotkey);
            log_warn(log_target, "Another program has taken {}, too: it goes on getting it", hotkey_text(hotkey));
        }
        return {};
    });
    if (!added)
        return std::unexpected(added.error());
    return Registration { [this, id] {
        (void)run([&]() -> Result<> {
            m_registry.remove(id);
            m_handlers.erase(id);
            m_keyboard->swallow(m_registry.hotkeys());
            return {};
        });
    } };
}

Result<> HotkeyManager::run(std::function<Result<>()> const& action)
{
    if (m_thread.is_current())
        return action();
    auto [answer, pending] = make_reply<Result<>>();
    (void)m_requests.send([&action, answer = std::move(answer)]() mutable { answer(action()); });
    m_keyboard->wake();
    return pending.wait().value_or(fail(Error::Kind::Closed, "The key hook has ended"));
}

void HotkeyManager::listen(std::stop_token const& stop, Receiver<Request> requests)
{
    while (!stop.stop_requested()) {
        if (auto const input = m_keyboard->next()) {
            handle(*input);
        } else if (auto request = requests.try_receive()) {
            (*request)();
            m_keyboard->wake(); // More may wait. But keys go first.
        }
    }
}

void HotkeyManager::handle(KeyInput const& input)
{
    if (input.kind == KeyInput::Kind::Locked)
        report(m_registry.release_all());
    auto const [events, needs_menu_mask] = m_tracker.handle(input);
    for (auto const& event : events)
        report(m_registry.dispatch(event));
    if (needs_menu_mask)
        m_keyboard->send_menu_mask();
}

void HotkeyManager::report(std::vector<HotkeyEvent> const& events)
{
    for (auto const& [id, is_pressed] : events) {
        auto const found = m_handlers.find(id);
        if (found == m_handlers.end())
            continue;                       // An earlier handler has removed it.
        auto const handler = found->second; // It may remove itself.
        try {
            handler(is_pressed);
        } catch (std::exception const& exception) {
            log_error(log_target, "A hotkey's action failed: {}", exception.what());
        }
    }
}

}
