#include "src/models/download_progress.h"

#include "libs/shell/shell.h"

#include <algorithm>

namespace sorvek {

using namespace std::chrono_literals;

template<>
Type const& type_of<DownloadProgress>()
{
    using Progress = DownloadProgress;
    static constexpr Field fields[] = {
        field<&Progress::model_id>("model_id", ""),
        field<&Progress::downloaded>("downloaded", ""),
        field<&Progress::total>("total", ""),
        field<&Progress::percentage>("percentage", ""),
        field<&Progress::bytes_per_sec>("bytes_per_sec", ""),
    };
    static constexpr Type type = record<Progress>("DownloadProgress", "How far a model's download is.", fields);
    return type;
}

std::optional<double> SpeedEstimator::sample(std::uint64_t bytes, Clock::time_point now)
{
    if (m_samples.empty() && bytes <= m_base)
        return {};
    m_samples.push_back({ now, bytes });
    while (m_samples.size() >= 3 && now - m_samples[1].time >= 5s)
        m_samples.pop_front();
    auto const& oldest = m_samples.front();
    std::chrono::duration<double> const elapsed = now - oldest.time;
    if (elapsed < 1s)
        return {};
    return static_cast<double>(bytes - std::min(bytes, oldest.bytes)) / elapsed.count();
}

DownloadReporter::DownloadReporter(Shell& shell, DownloadProgressContext context)
    : m_shell(shell)
    , m_context(std::move(context))
{
}

void DownloadReporter::begin(std::uint64_t existing, std::uint64_t total)
{
    std::unique_lock lock { m_mutex };
    m_downloaded = existing;
    m_total = total;
    m_speed = SpeedEstimator { existing };
    report(std::move(lock), {});
}

void DownloadReporter::add(std::uint64_t bytes)
{
    std::unique_lock lock { m_mutex };
    m_downloaded += bytes;
    auto const now = Clock::now();
    if (now - m_last_report >= 100ms || (m_total > 0 && m_downloaded >= m_total))
        report(std::move(lock), m_speed.sample(m_downloaded, now));
}

void DownloadReporter::tick()
{
    std::unique_lock lock { m_mutex };
    auto const now = Clock::now();
    if (now - m_last_report >= 1s)
        report(std::move(lock), m_speed.sample(m_downloaded, now));
}

void DownloadReporter::finish()
{
    std::unique_lock lock { m_mutex };
    m_downloaded = std::max(m_downloaded, m_total);
    report(std::move(lock), m_speed.sample(m_downloaded, Clock::now()));
}

void DownloadReporter::report(std::unique_lock<std::mutex> lock, std::optional<double> speed)
{
    m_last_report = Clock::now();
    auto const downloaded = m_context.offset_bytes + m_downloaded;
    auto const total = std::max(m_context.total_bytes.value_or(m_context.offset_bytes + m_total), downloaded);
    lock.unlock();
    m_shell.emit(model_download_progress,
        {
            .model_id = m_context.model_id,
            .downloaded = downloaded,
            .total = total,
            .percentage = total > 0 ? static_cast<double>(downloaded) / static_cast<double>(total) * 100 : 0,
            .bytes_per_sec = speed,
        });
}

}
