#pragma once
#include <functional>
#include <utility>

namespace sorvek {

// A registration that undoes itself: what was registered holds until this object is gone.
//
//     auto record_key = shortcuts.on_press(Key::F9, [&] { recorder.toggle(); });
class [[nodiscard]] Registration { // Must not outlive the object that handed it out, unless that one says otherwise.
public:
    Registration() = default;
    explicit Registration(std::move_only_function<void()> undo)
        : m_undo(std::move(undo))
    {
    }
    Registration(Registration&& other) noexcept
        : m_undo(std::exchange(other.m_undo, nullptr))
    {
    }
    Registration& operator=(Registration&& other) noexcept
    {
        if (this != &other) {
            undo();
            m_undo = std::exchange(other.m_undo, nullptr);
        }
        return *this;
    }
    ~Registration() { undo(); }

    // Undoes it now.
    void undo()
    {
        if (auto action = std::exchange(m_undo, nullptr))
            action();
    }
    // Leaves it in force for good.
    void keep() { m_undo = nullptr; }

private:
    std::move_only_function<void()> m_undo;
};

}
