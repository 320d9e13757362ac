#pragma once
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace sorvek {

struct ShellEvent;

// The events on their way to one page. Until the page says that it listens they are held for it, and afterwards all
// that came since the last take() travel together. One thread.
class PageOutbox {
public:
    // The page begins anew: what it asked for before counts no more.
    void restart();
    void listen(std::string event) { m_wanted.insert(std::move(event)); }
    void unlisten(std::string const& event) { m_wanted.erase(event); }
    void set_ready() { m_is_ready = true; }

    // An event for this page.
    void add(ShellEvent const&);
    // JSON text of [[name, payload], …]; empty when there is nothing to send now.
    std::string take();

private:
    struct Event {
        std::string name;
        std::string json;
    };
    std::vector<Event> m_events;
    std::set<std::string, std::less<>> m_wanted;
    bool m_is_ready = false;
};

}
