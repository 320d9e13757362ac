/*
 * Serves the worker's end of the pipe protocol: one thread decodes requests from standard input
 * into a channel, and the main thread takes them out one at a time, runs the engine and writes one
 * response for each. The model, its session and the open stream belong to the main thread alone,
 * so they need no lock. The process normally ends from the reading thread, as soon as the input
 * closes and even in the middle of a run. Setup depends on its order: standard output is claimed
 * before the engine can print, and the log is ready before the reader and the engine use it.
 */
#include "src/engine_supervisor/worker.h"

#include "libs/base/channel.h"
#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/base/log_targets.h"
#include "libs/base/text.h"
#include "libs/base/thread.h"
#include "libs/engine_binding/engine.h"
#include "src/engine_supervisor/frames.h"
#include "src/engine_supervisor/protocol.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace sorvek {

namespace {
    constexpr auto target = "tarvo_app_lib::engine_supervisor::worker";

    using ReceivedRequest = ReceivedFrame<Request>;

    [[noreturn]] void exit_immediately(int status)
    {
        // _exit skips the flush of stdio's buffers, so this has to be done by hand or the last
        // messages could be lost.
        std::fflush(stderr);
        _exit(status); // The request loop may be deep in the engine: nothing waits for it.
    }

    // Decodes and queues requests while an earlier one is still served.
    void read_requests(Sender<ReceivedRequest> const& requests)
    {
        // Only this thread reads standard input, so a closed pipe is noticed while the main thread
        // is still computing. Requests that are queued at that moment are dropped without an
        // answer.
        FrameReader reader { STDIN_FILENO };
        for (;;) {
            auto frame = reader.read<Request>();
            if (!frame) {
                log_error(target, "Protocol read failed: {}", frame.error().full_text());
                exit_immediately(1);
            }
            if (!*frame) // The application closed the pipe, or is gone.
                exit_immediately(0);
            if (!requests.try_send(std::move(**frame)))
                exit_immediately(1);
        }
    }

    // Keeps failures of the compute device apart from other errors: the application turns a
    // BackendError into a failure that counts against the worker, and a plain Error into a message
    // that doesn't.
    Response error_response(OstrelError const& error)
    {
        if (error.kind == OstrelError::Kind::Backend)
            return response::BackendError { error.display_text() };
        return response::Error { error.display_text() };
    }

    // Moves between three states: no model, a model, and a model with an open stream. answer()
    // checks the state before it calls serve(), and run() writes each answer before it takes the
    // next request.
    class Worker {
    public:
        Worker(Receiver<ReceivedRequest> requests, FileDescriptor output, std::optional<std::string> start_failure)
            : m_requests(std::move(requests))
            , m_output(std::move(output))
            , m_start_failure(std::move(start_failure))
        {
        }

        int run()
        {
            while (auto received = m_requests.receive()) {
                auto const response = answer(*received);
                // m_stream is looked at after the request was served: a lost answer to a
                // successful StreamBegin is already logged as "during stream", one to Finalize no
                // longer.
                if (!write(response, m_stream ? " during stream" : ""))
                    return 1;
            }
            return 0;
        }

    private:
        // Members are destroyed in reverse order, so the session goes before the model it was
        // opened on. Keep them in this order.
        struct LoadedModel {
            std::shared_ptr<OstrelModel> model;
            OstrelSession session;
        };

        bool write(Response const& response, std::string_view when)
        {
            // A response that can't be encoded is treated like a failed write: run() returns 1 and
            // the process ends, rather than leave the application waiting for an answer that never
            // comes.
            auto const frame = encode_frame(json_text(response));
            auto const written = frame ? write_frame(m_output.get(), *frame) : std::unexpected(frame.error());
            if (!written)
                log_error(target, "Protocol write failed{}: {}", when, written.error().full_text());
            return written.has_value();
        }

        Response answer(ReceivedRequest const& received)
        {
            // Borrowed from the received frame, which run() holds until the answer is written.
            // Nothing in serve() may keep this span for a later request.
            auto const samples = received.samples.span();
            return std::visit(
                [&](auto const& request) -> Response {
                    using T = std::remove_cvref_t<decltype(request)>;
                    constexpr bool is_for_stream
                        = std::is_same_v<T,
                              request::
                                  Feed> || std::is_same_v<T, request::Finalize> || std::is_same_v<T, request::StreamReset>;
                    // Because of these two checks the stream's serve() overloads use m_stream
                    // without testing it, and Load can drop the model knowing that no stream still
                    // uses its session. A Feed without a stream and a Load during one are both
                    // answered with an error and change nothing.
                    if (is_for_stream && !m_stream)
                        return response::Error { "no active stream" };
                    if (!is_for_stream && m_stream)
                        return response::Error { "a stream is active; finalize or reset it first" };
                    return serve(request, samples);
                },
                received.message);
        }

        Response serve(request::Hello const& hello, std::span<float const>)
        {
            // Each Hello gets the start failure as its answer, so the application learns the
            // reason through the protocol and not just from an exit status.
            if (m_start_failure)
                return response::Error { *m_start_failure };
            if (!hello.list_devices)
                return response::Hello {};
            std::vector<DeviceInfo> devices;
            for (auto& device : list_engine_devices())
                devices.push_back(std::move(device.info));
            return response::Hello { std::move(devices) };
        }

        // Gives the engine's handle, or null for automatic selection. An index must match exactly
        // and names an error if it doesn't, while a stored key without a match logs a warning and
        // falls back to null.
        std::expected<ostrel_device const*, std::string> choose_device(DeviceSelector const& selector)
        {
            // Automatic selection needs no list, so the engine isn't asked for its devices.
            auto const devices
                = std::holds_alternative<AutoDevice>(selector) ? std::vector<EngineDevice> {} : list_engine_devices();
            if (auto const wanted = std::get_if<DeviceIndex>(&selector)) {
                auto const device
                    = std::ranges::find_if(devices, [&](auto const& d) { return d.info.index == wanted->index; });
                if (device == devices.end())
                    return std::unexpected(
                        fmt::format("No compute device with index {} (see --list-devices)", wanted->index));
                // The list may hold devices that are neither a processor nor a GPU. They can be
                // found by index, but are refused here before a load is tried on them.
                if (device->info.device_type != DeviceType::Cpu && !device->info.is_gpu())
                    return std::unexpected(
                        fmt::format("Device index {} ({}) cannot host a model", wanted->index, device->info.kind));
                // Only the pointer leaves this function while the list ends here, so a handle must
                // not depend on the life of its EngineDevice.
                return device->handle;
            }
            if (auto const wanted = std::get_if<DeviceKey>(&selector)) {
                auto const device = std::ranges::find_if(
                    devices, [&](auto const& d) { return d.info.is_gpu() && d.info.key == wanted->key; });
                if (device != devices.end())
                    return device->handle;
                log_warn(target,
                    "Stored transcribe GPU device '{}' is no longer available; using automatic device selection",
                    wanted->key);
            }
            return nullptr;
        }

        Response serve(request::Load const& load, std::span<float const>)
        {
            // The old model is let go before the new one is read, so that this worker doesn't hold
            // both at once. The price is that after a failed load nothing is loaded, and Run
            // answers "no model loaded".
            m_loaded.reset();
            auto const device = choose_device(load.device);
            if (!device)
                return response::Error { device.error() };
            auto model = load_engine_model(load.path, load.backend, *device);
            if (!model)
                return response::Error { fmt::format("Failed to load model: {}", model.error().display_text()) };
            auto session = open_session(*model);
            if (!session)
                return response::Error { fmt::format("Failed to create session: {}", session.error().display_text()) };
            // Read before m_loaded is filled: a failure here leaves the worker without a model,
            // and the next step moves the model away.
            auto info = (*model)->loaded_info();
            if (!info)
                return response::Error { fmt::format(
                    "Failed to read model capabilities: {}", info.error().display_text()) };
            m_loaded.emplace(std::move(*model), std::move(*session));
            return std::move(*info);
        }

        Response serve(request::Run const& run, std::span<float const> samples)
        {
            if (!m_loaded)
                return response::Error { "no model loaded" };
            auto transcript = m_loaded->session.run(samples, run.options);
            if (!transcript)
                return error_response(transcript.error());
            return std::move(*transcript);
        }

        Response serve(request::StreamBegin const& begin, std::span<float const>)
        {
            if (!m_loaded)
                return response::Error { "no model loaded" };
            auto stream = m_loaded->session.begin_stream(begin.run, begin.stream);
            if (!stream)
                return error_response(stream.error());
            // Set only on success. After a failed begin the worker has no stream and takes Run or
            // Load as before.
            m_stream.emplace(std::move(*stream));
            return response::Ok {};
        }

        Response serve(request::Feed const&, std::span<float const> samples)
        {
            // A failed feed leaves the stream open, so the application still has to finalize or
            // reset it before anything else is accepted.
            auto const update = m_stream->feed(samples);
            if (!update)
                return error_response(update.error());
            response::Fed fed { *update, {} };
            // The text is sent only when this feed changed its committed or tentative part.
            // Otherwise the field keeps its empty default, which means unchanged and not that the
            // text was cleared.
            if (update->committed_changed || update->tentative_changed)
                fed.text = m_stream->text();
            return fed;
        }

        Response serve(request::Finalize const& finalize, std::span<float const>)
        {
            auto const update = m_stream->finalize();
            // Text and language are taken from the stream, so the whole response is built before
            // the stream is dropped. The drop also follows an error: unlike a failed feed, a
            // failed finalize ends the stream.
            auto const response = update ? Response { response::Finalized { *update, m_stream->text(),
                                      finalize.want_language ? m_stream->detected_language() : std::nullopt } }
                                         : error_response(update.error());
            m_stream.reset();
            return response;
        }

        Response serve(request::StreamReset const&, std::span<float const>)
        {
            // The first call resets the engine's stream, the second destroys the guard and empties
            // the optional, which is what answer() tests.
            m_stream->reset();
            m_stream.reset();
            return response::Ok {};
        }

        Receiver<ReceivedRequest> m_requests;
        FileDescriptor m_output;
        std::optional<std::string> m_start_failure;
        std::optional<LoadedModel> m_loaded;
        std::optional<OstrelStreamGuard> m_stream; // goes before the session that it streams to
    };

    // Keeps what the engine and its libraries print away from the frames: it goes to standard error.
    FileDescriptor claim_standard_output()
    {
        // Asks for the lowest free descriptor from 3 upwards, so the copy can't land on a standard
        // stream even if one was closed. Frames go to this copy; descriptor 1 then becomes a
        // second name for standard error.
        FileDescriptor output { fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1) };
        return output && dup2(STDERR_FILENO, STDOUT_FILENO) >= 0 ? std::move(output) : FileDescriptor {};
    }

    // Gives nothing for "off", which the application sends as "OFF". A missing or unknown value
    // means Info, which is why the list below can leave Info out.
    std::optional<LogLevel> wanted_log_level()
    {
        auto const wanted = std::getenv("TARVO_TRANSCRIBE_WORKER_LOG");
        if (wanted && equals_ignoring_ascii_case(wanted, "off"))
            return {};
        for (auto const level : { LogLevel::Error, LogLevel::Warn, LogLevel::Debug, LogLevel::Trace })
            if (wanted && equals_ignoring_ascii_case(wanted, log_level_name(level)))
                return level;
        return LogLevel::Info;
    }

    bool has_argument(std::string_view wanted)
    {
        // The kernel separates the arguments with zero bytes, and each view ends at the next one.
        // With "sorvek", "--transcribe-worker" and "--cpu-only" the views begin at 0, 7 and 27.
        // The one at 0 is the program's name and never matches. An unreadable file counts as no
        // arguments.
        auto const arguments = read_file("/proc/self/cmdline").value_or("");
        for (std::size_t begin = 0; begin < arguments.size();) {
            std::string_view const argument { arguments.c_str() + begin };
            if (begin > 0 && argument == wanted)
                return true;
            begin += argument.size() + 1;
        }
        return false;
    }
}

int run_transcribe_worker()
{
    // When memory runs out, this process goes before the application. Afterwards an ordinary user may not say so.
    (void)[]
    {
        // Has to stay ahead of PR_SET_DUMPABLE, which hands the files under /proc/self to root.
        // The score runs from -1000 to 1000, and raising it needs no privilege. A failure is
        // ignored, since the worker runs without it too.
        FileDescriptor const score { open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC) };
        return score && write_all(score.get(), "500");
    }
    ();
    // No core file: it would keep the user's speech on the disk, and the pipes open while it is written.
    prctl(PR_SET_DUMPABLE, 0);
    // Ctrl+C reaches the whole group. The application decides when its worker ends.
    for (auto const ignored : { SIGPIPE, SIGINT, SIGHUP })
        std::signal(ignored, SIG_IGN);

    // A model needs descriptors with high numbers.
    rlimit files {};
    if (getrlimit(RLIMIT_NOFILE, &files) == 0) {
        // A process may raise its soft limit up to the hard one without privilege. If that fails,
        // the old limit stays in force.
        files.rlim_cur = files.rlim_max;
        setrlimit(RLIMIT_NOFILE, &files);
    }

    auto output = claim_standard_output();
    if (!output) {
        // Printed directly because the log has no sinks yet.
        fmt::print(stderr, "transcribe worker: failed to claim stdout: {}\n", system_error_text(errno));
        return 2;
    }
    auto const log_level = wanted_log_level();
    set_log_sinks({ worker_log_target(log_level) });

    auto [received, requests] = make_channel<ReceivedRequest>();
    // Started before the engine's backends, so that an application that goes away during their
    // setup ends this process too.
    auto reader = start_thread(
        "transcribe-worker-in", [received = std::move(received)](std::stop_token) { read_requests(received); });
    if (!reader) {
        log_error(target, "Failed to start the request reader: {}", reader.error().full_text());
        return 2;
    }
    // It spends its life blocked in a read that nothing here interrupts, so it can't be joined. It
    // ends with the process.
    reader->detach();

    // Set before the backends start, so that what they report while starting reaches the log as
    // well.
    ostrel_log_set(engine_log_callback, nullptr);
    std::optional<std::string> start_failure;
    // Not fatal here: the text is kept and the request loop runs anyway, so that Hello can deliver
    // it.
    if (auto const started = has_argument("--cpu-only") ? init_cpu_backends() : init_backends_default(); !started)
        start_failure = fmt::format("Failed to initialize ostrel backends: {}", started.error().display_text());
    log_debug(target, "ostrel allowed backends: {:#x}", ostrel_allowed_backends());

    return Worker { std::move(requests), std::move(output), std::move(start_failure) }.run();
}

}
