#include "src/models/active_downloads.h"

namespace sorvek {

void ActiveDownloads::Download::finish()
{
    std::lock_guard const lock { m_owner.m_mutex };
    m_is_finished = true;
}

Result<> ActiveDownloads::run(std::string const& id, std::function<Result<>(Download&)> const& work)
{
    std::unique_lock lock { m_mutex };
    for (auto other = m_downloads.find(id); other != m_downloads.end(); other = m_downloads.find(id)) {
        auto const first = other->second;
        bool const joins = !first->m_is_finished && !first->m_stop.stop_requested();
        m_changed.wait(lock, [&] { return first->m_outcome.has_value(); });
        if (joins)
            return *first->m_outcome;
    }
    std::shared_ptr<Download> const download { new Download(*this) };
    m_downloads.emplace(id, download);
    lock.unlock();

    // Whatever happens to the work, those who wait for it go on.
    struct End {
        ActiveDownloads& downloads;
        std::string const& id;
        Download& download;
        Result<> outcome = fail("the download broke off");
        ~End()
        {
            std::lock_guard const lock { downloads.m_mutex };
            download.m_outcome = outcome;
            downloads.m_downloads.erase(id);
            downloads.m_changed.notify_all();
        }
    } end { *this, id, *download };
    end.outcome = work(*download);
    return end.outcome;
}

bool ActiveDownloads::cancel(std::string const& id)
{
    std::unique_lock lock { m_mutex };
    auto const found = m_downloads.find(id);
    if (found == m_downloads.end())
        return false;
    auto const download = found->second;
    lock.unlock(); // Who listens for the stop runs here.
    download->m_stop.request_stop();
    return true;
}

void ActiveDownloads::cancel_all()
{
    std::unique_lock lock { m_mutex };
    auto const downloads = m_downloads;
    lock.unlock();
    for (auto const& [id, download] : downloads)
        download->m_stop.request_stop();
    lock.lock();
    m_changed.wait(lock, [&] { return m_downloads.empty(); });
}

void ActiveDownloads::wait_for_end(std::string const& id)
{
    std::unique_lock lock { m_mutex };
    m_changed.wait(lock, [&] { return !m_downloads.contains(id); });
}

bool ActiveDownloads::is_under_way(std::string const& id) const
{
    std::lock_guard const lock { m_mutex };
    auto const found = m_downloads.find(id);
    return found != m_downloads.end() && !found->second->m_is_finished && !found->second->m_stop.stop_requested();
}

}
