#pragma once
#include "libs/base/error.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace sorvek {

// The downloads that are under way, by the model's id. Any thread may call any member.
//
//     downloads.run("small", [&](ActiveDownloads::Download& download) {
//         auto const result = fetch(download.stop_token());
//         download.finish();              // before anybody is told of the end
//         return result;
//     });
class ActiveDownloads {
public:
    class Download {
    public:
        std::stop_token stop_token() const { return m_stop.get_token(); }
        // From here on it no longer counts as under way.
        void finish();

    private:
        friend ActiveDownloads;
        explicit Download(ActiveDownloads& owner)
            : m_owner(owner)
        {
        }
        ActiveDownloads& m_owner;
        std::stop_source m_stop;
        bool m_is_finished = false;
        std::optional<Result<>> m_outcome;
    };

    // Does the work on this thread. If the same download is under way already, waits for it and gives its outcome; one
    // that was cancelled or has finished ends first.
    Result<> run(std::string const& id, std::function<Result<>(Download&)> const& work);
    // False: there was none to cancel. It ends soon, and not at once.
    bool cancel(std::string const& id);
    void cancel_all();
    void wait_for_end(std::string const& id);
    bool is_under_way(std::string const& id) const; // not when cancelled

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<std::string, std::shared_ptr<Download>> m_downloads;
};

}
