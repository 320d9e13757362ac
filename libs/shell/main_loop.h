#pragma once
#include <functional>

namespace sorvek {

// What turns the main thread: plain waiting where there is no display, GTK's own loop on a desktop.
class MainLoop {
public:
    virtual ~MainLoop() = default;
    // Calls turn() on this thread whenever the descriptor `work` is readable, and returns once turn() gave false.
    // It may do other things in between. turn() never blocks.
    virtual void run(int work, std::move_only_function<bool()> turn) = 0;
};

// Waits for nothing but the shell's work.
class PlainMainLoop : public MainLoop {
public:
    void run(int work, std::move_only_function<bool()> turn) override;
};

}
