#pragma once
#include "libs/base/channel.h"
#include "libs/base/child.h"
#include "src/engine_supervisor/frames.h"
#include "src/engine_supervisor/protocol.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <filesystem>
#include <functional>
#include <mutex>

// One worker process and the exchanges with it, seen from the application.
namespace sorvek {

// How long a worker may take. It counts only while the machine is awake: a laptop that was closed during a run would
// otherwise wake to a killed worker and a lost text.
using WorkerTime = std::chrono::steady_clock;

struct WorkerError {
    enum class Kind {
        Spawn,     // The process or one of its threads can't start.
        Message,   // It answered an error, or something that doesn't fit the request.
        Crashed,   // It is gone, or did nothing any more and was killed.
        Timeout,   // It didn't answer in time and was killed.
        Backend,   // Its compute device failed.
        Cancelled, // A cancel overtook the request.
    };
    Kind kind;
    std::string text {};
    WorkerTime::duration limit {}; // of a Timeout

    std::string display_text() const;
    // Counts against the worker: another one may do better.
    bool is_worker_failure() const { return kind == Kind::Crashed || kind == Kind::Timeout || kind == Kind::Backend; }
};
template<typename T = void>
using WorkerResult = std::expected<T, WorkerError>;

struct WorkerLimits { // Tests use milliseconds.
    WorkerTime::duration hello = std::chrono::seconds { 60 };
    WorkerTime::duration load = std::chrono::seconds { 180 };
    WorkerTime::duration stream_start = std::chrono::seconds { 30 };
    WorkerTime::duration stream_reset = std::chrono::seconds { 30 };
    // The least for a run, and for a feed or finalize; longer audio has more, see recovery.h.
    WorkerTime::duration run_on_gpu = std::chrono::seconds { 60 };
    WorkerTime::duration run_on_cpu = std::chrono::seconds { 300 };
    WorkerTime::duration stream_on_gpu = std::chrono::seconds { 30 };
    WorkerTime::duration stream_on_cpu = std::chrono::seconds { 120 };
    // One that computes on the processor and does nothing for so long hangs, however much time it has left. A slow one
    // still computes, or waits for its turn or for the disk.
    WorkerTime::duration standstill = std::chrono::seconds { 5 };
    // From the end of its input, or of its output, to the end of the process.
    Clock::duration exit = std::chrono::seconds { 2 };
    Clock::duration exit_after_output = std::chrono::seconds { 1 };
};

// How workers are started. The program itself is the worker; developers' tools start the one that lies beside them.
struct WorkerLaunch {
    std::filesystem::path executable = default_executable();
    WorkerLimits limits {};

    static std::filesystem::path default_executable();
};

// The last lines that a worker wrote on its standard error.
class RecentOutput {
public:
    void add(std::string line);
    // Without the worker's own log lines: what the engine's libraries and drivers printed.
    std::vector<std::string> native_lines() const;

private:
    mutable std::mutex m_mutex;
    std::deque<std::string> m_lines;
};

// What a request is called in logs and errors: "transcription", "stream feed".
std::string_view phase_name(Request const&);

// A running worker. One thread at a time talks to it; any thread may kill its process.
class TranscriptionWorker {
public:
    struct Started;
    // Starts a worker and waits for its answer to Hello, which may list the compute devices.
    static WorkerResult<Started> start(WorkerLaunch const&, bool cpu_only, bool list_devices);

    TranscriptionWorker(TranscriptionWorker&&) noexcept = default;
    // Closes its input, on which it ends by itself, and kills it if it doesn't. Blocks for up to two seconds.
    ~TranscriptionWorker();

    int pid() const { return m_child.pid(); }
    Child const& process() const { return m_child; }
    bool has_exited() const { return m_child.poll().has_value(); }

    // Queues a request. False if the worker no longer takes any: ask report_death() why.
    bool send(Frame);
    // Waits for the answer. An error answer is an error here, and a worker that hangs or doesn't answer in time is
    // killed: soon, if nobody wants the answer any more.
    WorkerResult<Response> await_response(
        std::string_view phase, WorkerTime::duration limit, std::function<bool()> const& is_unwanted = {});
    // The worker's output has closed: finds out how it ended and writes that into the log. Always Crashed.
    WorkerError report_death();
    // send, then await_response.
    WorkerResult<Response> exchange(Request const&, WorkerTime::duration limit);

    LoadedInfo loaded {}; // what the supervisor loaded into it

private:
    // What a GPU works out meanwhile nobody sees from outside.
    bool computes_on_cpu() const { return !loaded.backend.empty() && !loaded.on_gpu; }
    std::string output_before_hang() const;

    TranscriptionWorker(Child, Sender<Frame>, Receiver<Response>, PendingReply<bool>, std::shared_ptr<RecentOutput>,
        WorkerLimits const&);

    Child m_child;
    std::optional<Sender<Frame>> m_requests;
    Receiver<Response> m_responses;
    PendingReply<bool> m_output_drained; // once all of its standard error was read
    std::shared_ptr<RecentOutput> m_recent_output;
    WorkerLimits m_limits;
};

struct TranscriptionWorker::Started {
    TranscriptionWorker worker;
    std::optional<std::vector<DeviceInfo>> devices;
};

// Request and samples as one frame. The error text says "failed to encode request: …".
WorkerResult<Frame> serialize_worker_request(Request const&, SharedSamples samples = {});

WorkerError unexpected_response(Response const&);

}
