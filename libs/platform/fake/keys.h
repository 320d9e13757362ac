#pragma once
#include "libs/platform/keys.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace sorvek {

// The keys of a desktop that isn't there. A test presses them, and sees what the program asks for:
//
//     auto const keys = std::make_shared<FakeKeys>();
//     auto const manager = HotkeyManager::start(keys->open());
//     keys->press(Key::F9);
//     keys->hotkeys() == …
class FakeKeys : public std::enable_shared_from_this<FakeKeys> {
public:
    std::unique_ptr<Keyboard> open() { return std::make_unique<Opened>(shared_from_this()); }

    void press(Key key) { send({ .kind = KeyInput::Kind::MainKey, .is_down = true, .key = key }); }
    void release(Key key) { send({ .kind = KeyInput::Kind::MainKey, .is_down = false, .key = key }); }
    void press(Modifiers one) { send({ .kind = KeyInput::Kind::Modifier, .is_down = true, .modifier = one }); }
    void release(Modifiers one) { send({ .kind = KeyInput::Kind::Modifier, .is_down = false, .modifier = one }); }
    void send(KeyInput input)
    {
        std::lock_guard const lock { m_mutex };
        m_inputs.push_back(input);
        m_changed.notify_all();
    }

    // Returns once the program has dealt with all that was sent.
    void wait_until_heard()
    {
        std::unique_lock lock { m_mutex };
        m_changed.wait(lock, [&] { return m_inputs.empty() && m_is_waiting; });
    }

    std::vector<Hotkey> hotkeys() const { return read(m_hotkeys); } // those that applications don't get
    int menu_masks() const { return read(m_menu_masks); }

private:
    class Opened : public Keyboard {
    public:
        explicit Opened(std::shared_ptr<FakeKeys> keys)
            : m_keys(std::move(keys))
        {
        }
        std::optional<KeyInput> next() override
        {
            std::unique_lock lock { m_keys->m_mutex };
            m_keys->m_is_waiting = true;
            m_keys->m_changed.notify_all();
            m_keys->m_changed.wait(lock, [&] { return !m_keys->m_inputs.empty() || m_keys->m_is_woken; });
            m_keys->m_is_waiting = false;
            if (m_keys->m_inputs.empty()) {
                m_keys->m_is_woken = false;
                return {};
            }
            auto const input = m_keys->m_inputs.front();
            m_keys->m_inputs.pop_front();
            return input;
        }
        void wake() override
        {
            std::lock_guard const lock { m_keys->m_mutex };
            m_keys->m_is_woken = true;
            m_keys->m_changed.notify_all();
        }
        bool swallow(std::vector<Hotkey> hotkeys) override
        {
            std::lock_guard const lock { m_keys->m_mutex };
            m_keys->m_hotkeys = std::move(hotkeys);
            return true;
        }
        void send_menu_mask() override
        {
            std::lock_guard const lock { m_keys->m_mutex };
            ++m_keys->m_menu_masks;
        }

    private:
        std::shared_ptr<FakeKeys> const m_keys;
    };

    template<typename T>
    T read(T const& value) const
    {
        std::lock_guard const lock { m_mutex };
        return value;
    }

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<KeyInput> m_inputs;
    bool m_is_woken = false;
    bool m_is_waiting = false; // The program is, for the next input.
    std::vector<Hotkey> m_hotkeys;
    int m_menu_masks = 0;
};

}
