#include "libs/base/thread.h"
#include "libs/platform/fake/hub.h"
#include "libs/shell/shell.h"
#include "src/models/hub_client.h"

#include <charconv>
#include <thread>

#include <benchmark/benchmark.h>

namespace sorvek {

using namespace std::chrono_literals;

namespace {

    constexpr std::size_t size = 1'000'000'000;

    // A line of /proc/self/status, in MB: "VmRSS" is the memory in use, "VmHWM" its peak.
    double memory(std::string_view line)
    {
        auto const text = read_file("/proc/self/status").value();
        auto const value = text.find_first_of("0123456789", text.find(line));
        double kb = 0;
        std::from_chars(text.data() + value, text.data() + text.size(), kb);
        return kb / 1000;
    }

    class Download {
    public:
        explicit Download(std::vector<std::string> const& faults = {})
            : m_hub(
                [&] {
                    write_file(m_folder / "served/model.bin", "").value();
                    std::filesystem::resize_file(m_folder / "served/model.bin", size);
                    return m_folder / "served";
                }(),
                faults)
        {
        }

        DownloadResult<> run(std::stop_token const& stop = {})
        {
            DownloadReporter reporter { m_shell, { .model_id = "model" } };
            HubAccess const access { m_hub.address, m_folder / "cache" };
            return download_from_hub(access, { "org/name", "main", "model.bin" }, 4, reporter, {}, stop).result;
        }
        void forget() { std::filesystem::remove_all(m_folder / "cache"); }

    private:
        struct Folder : TemporaryFolder {
            Folder() { std::filesystem::create_directory(path() / "served"); }
        };
        Folder m_folder;
        FakeHub m_hub;
        Shell m_shell;
    };

}

// 1 GB from this machine, written and verified. Aims: "ratio", against hashing it alone, at most 3; "peak_mb" of memory
// at most 60; "kept_mb" of it close to 0.
static void download_1_gb(benchmark::State& state)
{
    Download download;
    (void)download.run(); // What only the first time costs isn't measured: the server hashes the file too.
    std::string const block(1 << 20, '\0');
    std::chrono::duration<double> ours {};
    std::chrono::duration<double> hashing {};
    double peak = 0;
    double kept = 0;
    for (auto _ : state) {
        download.forget();
        auto const before = memory("VmRSS");
        (void)write_file("/proc/self/clear_refs", "5"); // Forgets the peak.
        auto const start = Clock::now();
        if (auto const result = download.run(); !result)
            state.SkipWithError(result.error().message.c_str());
        auto const middle = Clock::now();
        peak = std::max(peak, memory("VmHWM") - before);
        kept = memory("VmRSS") - before;
        Sha256 digest;
        for (std::size_t hashed = 0; hashed < size; hashed += block.size())
            digest.add(block);
        benchmark::DoNotOptimize(digest.hex());
        hashing += Clock::now() - middle;
        ours += middle - start;
        state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
    }
    state.counters["ratio"] = ours / hashing;
    state.counters["peak_mb"] = peak;
    state.counters["kept_mb"] = kept;
}
BENCHMARK(download_1_gb)->UseManualTime()->Unit(benchmark::kMillisecond);

// From a cancel to the end of the transfer. Aim: under 50 ms.
static void cancel_download(benchmark::State& state)
{
    Download download { { "slow:5" } };
    for (auto _ : state) {
        std::stop_source stop;
        Clock::time_point cancelled;
        auto const user = *start_thread("bench-user", [&](auto) {
            std::this_thread::sleep_for(300ms);
            cancelled = Clock::now();
            stop.request_stop();
        });
        if (download.run(stop.get_token()))
            state.SkipWithError("it was quicker");
        state.SetIterationTime(std::chrono::duration<double>(Clock::now() - cancelled).count());
    }
}
BENCHMARK(cancel_download)->Iterations(10)->UseManualTime()->Unit(benchmark::kMillisecond);

}
