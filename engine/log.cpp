#include "engine/log.h"
#include <mutex>

namespace ostrel {

namespace {
    struct Sink {
        void (*callback)(int32_t, char const*, void*) = nullptr;
        void* user = nullptr;
    };
    std::mutex g_mutex;
    Sink g_sink;
}

void log(int32_t level, std::string const& text)
{
    std::unique_lock lock(g_mutex);
    auto const sink = g_sink;
    lock.unlock(); // The callback may log, or set another one.
    if (sink.callback)
        sink.callback(level, text.c_str(), sink.user);
}

void set_log_callback(void (*callback)(int32_t, char const*, void*), void* user)
{
    std::lock_guard const lock(g_mutex);
    g_sink = { callback, user };
}

}
