#pragma once
#include "libs/base/clock.h"
#include "libs/shell/events.h"

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

namespace sorvek {

struct DownloadProgress {
    std::string model_id;
    std::uint64_t downloaded = 0; // bytes
    std::uint64_t total = 0;      // never less; the same when nobody knows the size
    double percentage = 0;
    std::optional<double> bytes_per_sec {};
};
template<>
Type const& type_of<DownloadProgress>();
inline constexpr Event<DownloadProgress> model_download_progress { "model-download-progress" };

// What the user sees as one download may take several files.
struct DownloadProgressContext {
    std::string model_id;
    std::optional<std::uint64_t> total_bytes {}; // of all files, if it is known beforehand
    std::uint64_t offset_bytes = 0;              // of the files that came before this one
};

// How fast bytes arrive, over the last five seconds.
class SpeedEstimator {
public:
    // `base` bytes were there before, and don't count.
    explicit SpeedEstimator(std::uint64_t base)
        : m_base(base)
    {
    }
    // Bytes a second. Empty until a second has gone by.
    std::optional<double> sample(std::uint64_t bytes, Clock::time_point now);

private:
    struct Sample {
        Clock::time_point time;
        std::uint64_t bytes;
    };
    std::uint64_t m_base;
    std::deque<Sample> m_samples;
};

// Tells the pages how far one file is: ten times a second while bytes arrive, once a second while they don't.
// Any thread may call any member.
class DownloadReporter {
public:
    DownloadReporter(Shell&, DownloadProgressContext);

    // `existing` bytes of the file are here already. The total is 0 if nobody knows it.
    void begin(std::uint64_t existing, std::uint64_t total);
    void add(std::uint64_t bytes);
    void tick(); // about once a second
    void finish();

    DownloadProgressContext const& context() const { return m_context; }
    Shell& shell() const { return m_shell; }

private:
    void report(std::unique_lock<std::mutex>, std::optional<double> speed);

    Shell& m_shell;
    DownloadProgressContext const m_context;
    std::mutex m_mutex; // never held while an event is sent
    std::uint64_t m_downloaded = 0;
    std::uint64_t m_total = 0;
    SpeedEstimator m_speed { 0 };
    Clock::time_point m_last_report {};
};

}
