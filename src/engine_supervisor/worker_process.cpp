/*
 * Starts a worker process and talks to it from the application's side. Three detached threads
 * serve its pipes: one writes queued frames, one decodes responses into a channel, and one turns
 * standard error into log lines and recent output. The caller queues a frame and then waits in
 * await_response, which takes whatever response comes next, so each request needs its own wait
 * before the following one. Closing the request channel is how a worker is told to end, and a
 * closed response channel is how its death is noticed.
 */
#include "src/engine_supervisor/worker_process.h"

#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/base/thread.h"
#include "libs/platform/folders.h"
#include "src/engine_supervisor/process_watch.h"

#include <algorithm>
#include <csignal>

#include <fcntl.h>
#include <fmt/ranges.h>
#include <unistd.h>

namespace sorvek {

using namespace std::chrono_literals;

namespace {
    constexpr auto target = "tarvo_app_lib::engine_supervisor::supervisor";
    constexpr std::size_t kept_lines = 64;
    constexpr std::size_t longest_line = 65536;
    constexpr int pipe_size = 1 << 20; // Half a minute of speech then goes through in half the time.

    // Ends when the request channel closes or a write fails. The thread owns the pipe, so its end
    // also closes the worker's input, on which the worker exits.
    void write_requests(FileDescriptor const& pipe, Receiver<Frame>& requests)
    {
        // A worker that is gone is an error of the write, whatever the process does with this signal.
        sigset_t broken_pipe;
        // SIGPIPE goes to the thread that writes, so blocking it here is enough and leaves the
        // application's other threads alone. The write then fails with EPIPE.
        sigemptyset(&broken_pipe);
        sigaddset(&broken_pipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);
        while (auto frame = requests.receive())
            if (!write_frame(pipe.get(), *frame))
                return; // Whoever waits for the answer learns it from the closed output.
    }

    // Returning destroys the thread's sender and closes the channel, which await_response takes as
    // the worker's death. A protocol error ends the same way, and report_death then kills the
    // process if it is still running.
    void read_responses(FileDescriptor const& pipe, Sender<Response> const& responses)
    {
        FrameReader reader { pipe.get() };
        for (;;) {
            auto frame = reader.read<Response>();
            if (!frame) {
                log_error(target, "Transcription worker protocol error: {}", frame.error().full_text());
                return;
            }
            if (!*frame || !responses.try_send(std::move((*frame)->message)))
                return;
        }
    }

    // A line of the worker's own log: the byte 0x01, level, tab, target, tab, message.
    void log_again(std::string_view line)
    {
        // For the byte 0x01 followed by "WARN", tab, "engine", tab, "slow", the tabs are at 5 and
        // 12, which gives the name "WARN", the target "engine" and the message "slow". An unknown
        // level is logged as Info. A line that lacks a tab is logged whole, like one from a
        // driver.
        if (line.starts_with('\x01')) {
            auto const level_end = line.find('\t');
            auto const target_end = level_end == line.npos ? line.npos : line.find('\t', level_end + 1);
            if (target_end != line.npos) {
                auto const name = line.substr(1, level_end - 1);
                auto level = LogLevel::Info;
                for (auto const known :
                    { LogLevel::Error, LogLevel::Warn, LogLevel::Info, LogLevel::Debug, LogLevel::Trace })
                    if (equals_ignoring_ascii_case(name, log_level_name(known)))
                        level = known;
                log(level, "transcribe_worker", "[{}] {}", line.substr(level_end + 1, target_end - level_end - 1),
                    line.substr(target_end + 1));
                return;
            }
        }
        log_info("transcribe_worker", "{}", line);
    }

    // Reads until the worker's standard error closes. A line may arrive in several pieces, which
    // gather in pending until its end is seen.
    void read_errors(FileDescriptor const& pipe, RecentOutput& recent_output)
    {
        std::string pending;
        auto const finish_line = [&](std::string_view bytes) {
            if (bytes.ends_with('\r'))
                bytes.remove_suffix(1);
            // Libraries may print any bytes, and the cut of an overlong line may fall inside a
            // character. Both the log and the kept lines get valid UTF-8.
            auto line = to_valid_utf8(bytes);
            log_again(line);
            recent_output.add(std::move(line));
        };
        char buffer[8192];
        for (;;) {
            auto const count = read(pipe.get(), buffer, sizeof buffer);
            if (count < 0 && errno == EINTR)
                continue;
            if (count <= 0)
                break;
            std::string_view bytes { buffer, static_cast<std::size_t>(count) };
            while (!bytes.empty()) {
                auto const end = bytes.find('\n');
                // Without a newline, end is npos and the rest of the buffer is taken. From "ab",
                // newline, "cd" the line "ab" is finished, while "cd" waits for the next read.
                pending += bytes.substr(0, end);
                bytes.remove_prefix(end == bytes.npos ? bytes.size() : end + 1);
                // Output without newlines is cut so that it can't fill the memory. The check
                // follows the append, so a piece can be longer than the limit by almost one
                // buffer: at most 65535 + 8192 bytes.
                if (end != std::string_view::npos || pending.size() >= longest_line) {
                    finish_line(pending);
                    pending.clear();
                }
            }
        }
        // A process that dies in the middle of a line leaves no newline, and that line may hold
        // the reason.
        if (!pending.empty())
            finish_line(pending);
    }

    // Error answers become errors for the caller. Message leaves the worker in good standing,
    // while Backend counts as a failure of the worker, see is_worker_failure().
    WorkerResult<Response> answer_of(Response response)
    {
        if (auto const error = std::get_if<response::Error>(&response))
            return std::unexpected(WorkerError { WorkerError::Kind::Message, std::move(error->text) });
        if (auto const error = std::get_if<response::BackendError>(&response))
            return std::unexpected(WorkerError { WorkerError::Kind::Backend, std::move(error->text) });
        return response;
    }

    // The most that any of our log's sinks would take of a worker.
    std::string_view wanted_log_level()
    {
        // Goes from the most detailed level down, so the first that passes is the widest one
        // needed: if Debug passes and Trace doesn't, the worker is told Debug. It is asked once
        // per start; a later change of the log doesn't reach a running worker.
        for (auto const level : { LogLevel::Trace, LogLevel::Debug, LogLevel::Info, LogLevel::Warn, LogLevel::Error })
            if (log_passes(level, "transcribe_worker"))
                return log_level_name(level);
        return "OFF";
    }
}

std::string WorkerError::display_text() const
{
    switch (kind) {
    case Kind::Spawn:
        return fmt::format("failed to start transcription worker: {}", text);
    case Kind::Message:
        return text;
    case Kind::Crashed:
        return fmt::format("transcription worker crashed ({})", text);
    case Kind::Timeout:
        return fmt::format("transcription worker did not respond within {}", duration_text(limit));
    case Kind::Backend:
        return fmt::format("transcription backend failed ({})", text);
    case Kind::Cancelled:
        return "cancelled";
    }
    return text;
}

std::filesystem::path WorkerLaunch::default_executable()
{
    auto const self = executable_path();
    auto const beside = self.parent_path() / "sorvek";
    std::error_code ignored;
    // In the main program both paths are normally the same, and the link below is used. Errors of
    // the lookup count as not found.
    if (!self.empty() && beside != self && std::filesystem::exists(beside, ignored))
        return beside;
    return "/proc/self/exe"; // Works also after an update replaced the file.
}

void RecentOutput::add(std::string line)
{
    std::lock_guard const lock { m_mutex };
    // The 65th line pushes out the first. The worker's own log lines take up room too, so
    // native_lines() can give fewer than 64 even after much output.
    if (m_lines.size() == kept_lines)
        m_lines.pop_front();
    m_lines.push_back(std::move(line));
}

// Gives copies, since the thread that reads standard error may add and drop lines while the caller
// formats them.
std::vector<std::string> RecentOutput::native_lines() const
{
    std::lock_guard const lock { m_mutex };
    std::vector<std::string> lines;
    std::ranges::copy_if(
        m_lines, std::back_inserter(lines), [](auto const& line) { return !line.starts_with('\x01'); });
    return lines;
}

std::string_view phase_name(Request const& request)
{
    // Must follow the order of Request's alternatives: index 2 gives "transcription". The
    // assertion below catches a missing name, but not two that were swapped.
    static constexpr std::string_view names[]
        = { "hello", "model load", "transcription", "stream start", "stream feed", "stream finalize", "stream reset" };
    static_assert(std::size(names) == std::variant_size_v<Request>);
    return names[request.index()];
}

WorkerResult<Frame> serialize_worker_request(Request const& request, SharedSamples samples)
{
    auto frame = encode_request(request, std::move(samples));
    if (!frame)
        return std::unexpected(WorkerError {
            WorkerError::Kind::Message, fmt::format("failed to encode request: {}", frame.error().full_text()) });
    return std::move(*frame);
}

WorkerError unexpected_response(Response const& response)
{
    return { WorkerError::Kind::Message,
        fmt::format("unexpected transcription worker response: {}", log_text(response)) };
}

TranscriptionWorker::TranscriptionWorker(Child child, Sender<Frame> requests, Receiver<Response> responses,
    PendingReply<bool> output_drained, std::shared_ptr<RecentOutput> recent_output, WorkerLimits const& limits)
    : m_child(std::move(child))
    , m_requests(std::move(requests))
    , m_responses(std::move(responses))
    , m_output_drained(std::move(output_drained))
    , m_recent_output(std::move(recent_output))
    , m_limits(limits)
{
}

// Gives a worker only after it answered Hello. Before that, a failure of the process or a thread
// is a Spawn error, and a failed Hello passes on its own error.
WorkerResult<TranscriptionWorker::Started> TranscriptionWorker::start(
    WorkerLaunch const& launch, bool cpu_only, bool list_devices)
{
    auto const not_started = [](Error const& error) {
        return std::unexpected(WorkerError { WorkerError::Kind::Spawn, error.full_text() });
    };
    std::vector<std::string> arguments { "--transcribe-worker" };
    if (cpu_only)
        arguments.push_back("--cpu-only");
    using Stream = ChildOptions::Stream;
    auto child = Child::start(launch.executable, std::move(arguments),
        { .input = Stream::Pipe,
            .output = Stream::Pipe,
            .errors = Stream::Pipe,
            .environment = { { "TARVO_TRANSCRIBE_WORKER_LOG", std::string { wanted_log_level() } } } });
    if (!child)
        return not_started(child.error());

    auto [requests, requests_to_write] = make_channel<Frame>();
    auto [read_response, responses] = make_channel<Response>();
    auto [drained, output_drained] = make_reply<bool>();
    auto const recent_output = std::make_shared<RecentOutput>();
    // Built before the threads, so that each early return below runs its destructor, which ends
    // the process that was already started.
    TranscriptionWorker worker { *child, std::move(requests), std::move(responses), std::move(output_drained),
        recent_output, launch.limits };

    auto input = child->take_input();
    // The result is ignored: with a smaller pipe the requests still go through, only with more
    // waiting.
    fcntl(input.get(), F_SETPIPE_SZ, pipe_size);
    // They end by themselves, when their pipe or their channel closes.
    auto writer = start_thread("transcribe-worker-in",
        [pipe = std::move(input), requests = std::move(requests_to_write)](
            std::stop_token) mutable { write_requests(pipe, requests); });
    if (!writer)
        return not_started(writer.error());
    writer->detach();
    auto reader = start_thread(
        "transcribe-worker-out", [pipe = child->take_output(), responses = std::move(read_response)](std::stop_token) {
            read_responses(pipe, responses);
        });
    if (!reader)
        return not_started(reader.error());
    reader->detach();
    // Shares recent_output because this detached thread may outlive the worker object. The reply
    // is sent only after the last line was added, which is what report_death() waits for.
    auto logger = start_thread("transcribe-worker-err",
        [pipe = child->take_errors(), recent_output, drained = std::move(drained)](std::stop_token) mutable {
            read_errors(pipe, *recent_output);
            drained(true);
        });
    if (!logger)
        return not_started(logger.error());
    logger->detach();
    log_debug(target, "Started {}transcription worker (pid {})", cpu_only ? "CPU-only " : "", worker.pid());

    auto response = worker.exchange(request::Hello { list_devices }, launch.limits.hello);
    if (!response)
        return std::unexpected(std::move(response.error()));
    auto const hello = std::get_if<response::Hello>(&*response);
    if (!hello)
        return std::unexpected(unexpected_response(*response));
    // The local worker is moved from here, so its destructor must not end the process that now
    // belongs to the caller.
    return Started { std::move(worker), std::move(hello->devices) };
}

TranscriptionWorker::~TranscriptionWorker()
{
    // Moving a shared pointer leaves it null, whereas a moved optional still holds a value. That
    // makes this member the mark of a moved-from worker.
    if (!m_recent_output)
        return; // moved from
    // Closes the request channel: the writing thread ends and closes the pipe, and the worker
    // exits when it reads the end of its input. Only if that takes too long is it killed.
    m_requests.reset();
    if (m_child.wait(Clock::in(m_limits.exit)))
        return;
    log_warn(target, "Transcription worker (pid {}) did not exit within {}; killing it", pid(),
        duration_text(m_limits.exit));
    m_child.kill();
    m_child.wait(Clock::in(m_limits.exit));
}

bool TranscriptionWorker::send(Frame frame) { return m_requests->try_send(std::move(frame)).has_value(); }

// Waits in short steps and after each one checks for death, the limit, a cancel and a standstill,
// in this order. An answer that has arrived wins over all of them.
WorkerResult<Response> TranscriptionWorker::await_response(
    std::string_view phase, WorkerTime::duration limit, std::function<bool()> const& is_unwanted)
{
    // Looks are counted, not time: whoever was stopped together with the worker comes back to one that goes on.
    constexpr int looks = 5;
    // With the default standstill of five seconds there is a look each second.
    auto const interval = m_limits.standstill / looks;
    ProcessWatch watch { pid() };
    int idle_looks = 0;
    bool was_unwanted = false;
    for (auto const start = WorkerTime::now();;) {
        auto const left = limit - (WorkerTime::now() - start);
        // Never waits past the limit: with 0.3 seconds left it waits 0.3. Once the time is up the
        // wait is zero long, which still picks up an answer that came at the last moment.
        auto response = m_responses.receive(Clock::in(std::clamp<WorkerTime::duration>(left, 0s, interval)));
        if (response)
            return answer_of(std::move(*response));
        if (response.error() == WaitFailure::Closed)
            return std::unexpected(report_death());
        if (left <= 0s) {
            m_child.kill();
            log_error(target, "Transcription worker (pid {}) did not answer {} within {}; killed it{}", pid(), phase,
                duration_text(limit), output_before_hang());
            return std::unexpected(WorkerError { WorkerError::Kind::Timeout, {}, limit });
        }
        if (was_unwanted) { // It had another second or two.
            m_child.kill();
            log_info(target, "Cancelling the {} by stopping its worker (pid {})", phase, pid());
            return std::unexpected(WorkerError { WorkerError::Kind::Timeout, {}, limit });
        }
        // Asked once per look and acted on at the next, so an answer that comes in between is
        // still delivered and the worker lives on. Without a callback the request can't be
        // cancelled.
        was_unwanted = is_unwanted && is_unwanted();
        // Only idle looks in a row count: after four idle ones, a single look that sees work
        // starts again at zero. While Hello or the first load is running, loaded is still empty,
        // so only the limit applies then.
        idle_looks = computes_on_cpu() && !watch.is_at_work() ? idle_looks + 1 : 0;
        if (idle_looks == looks) {
            m_child.kill();
            log_error(target, "Transcription worker (pid {}) hangs during {}: it did nothing for {}; killed it{}",
                pid(), phase, duration_text(m_limits.standstill), output_before_hang());
            return std::unexpected(WorkerError { WorkerError::Kind::Crashed, "it hung" });
        }
    }
}

std::string TranscriptionWorker::output_before_hang() const
{
    auto const lines = m_recent_output->native_lines();
    // Begins with a full stop because the callers append it to a finished log message.
    return lines.empty() ? "" : fmt::format(". Native output before the hang:\n{}", fmt::join(lines, "\n"));
}

// Waits first for the end of standard error and then for the exit status, so that the lines read
// below include the last ones. A process that closed its output but doesn't exit in time is
// killed.
WorkerError TranscriptionWorker::report_death()
{
    // Its last words may still be on their way.
    (void)m_output_drained.wait(Clock::in(m_limits.exit_after_output));
    auto const status = m_child.wait(Clock::in(m_limits.exit_after_output));
    if (!status)
        m_child.kill();
    auto const ending = status ? status->text() : "unresponsive after closing its output; killed";
    auto const lines = m_recent_output->native_lines();
    if (lines.empty()) {
        log_error(target, "Transcription worker (pid {}) died: {}", pid(), ending);
        return { WorkerError::Kind::Crashed, ending };
    }
    log_error(target, "Transcription worker (pid {}) died: {}. Native output before exit:\n{}", pid(), ending,
        fmt::join(lines, "\n"));
    // The log gets all the kept native lines, the error only the last: an ending "E" with the last
    // line "out of memory" becomes "E: out of memory".
    return { WorkerError::Kind::Crashed, fmt::format("{}: {}", ending, lines.back()) };
}

// A request that can't be encoded never reaches the worker, which stays usable. If it can't be
// queued, the writing thread has ended, and the error tells how the worker died.
WorkerResult<Response> TranscriptionWorker::exchange(Request const& request, WorkerTime::duration limit)
{
    auto frame = serialize_worker_request(request);
    if (!frame)
        return std::unexpected(std::move(frame.error()));
    if (!send(std::move(*frame)))
        return std::unexpected(report_death());
    return await_response(phase_name(request), limit);
}

}
