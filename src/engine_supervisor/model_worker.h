#pragma once
#include "src/engine_supervisor/recovery.h"
#include "src/engine_supervisor/supervisor.h"

namespace sorvek {

// The worker process that has the model loaded. When it is lost, the next request gets a fresh one, without the GPU if
// that was to blame.
//
//     ModelWorker worker { shared };
//     worker.load(spec);
//     …
//     if (auto const ready = worker.ensure(); !ready) return ready;
//     auto response = worker.round_trip(request, samples, limit, cancelled);
//     if (!response && response.error().is_worker_failure()) worker.handle_failure("transcription", response.error());
//
// One thread calls, and waits for each answer.
class ModelWorker {
public:
    explicit ModelWorker(EngineShared& shared)
        : m_shared(shared)
    {
    }

    // Also when the same model is loaded: it gets a new worker.
    EngineResponse<LoadedInfo> load(ModelLoadSpec);
    void unload();
    // Loads that were sent before this aren't published any more: the user has unloaded the model.
    void note_unload() { ++m_load_generation; }

    // Starts a fresh worker if there is none, or it has died. Fails if no model is loaded, or can't be any more.
    EngineResponse<> ensure();
    bool is_running() const { return m_worker.has_value(); }
    bool is_on_gpu() const { return m_worker && m_worker->loaded.on_gpu; }
    bool is_pinned() const { return m_model && std::holds_alternative<DeviceIndex>(m_model->device); }

    // The next two need a running worker.
    WorkerResult<Response> exchange(Request const&, WorkerTime::duration limit);
    // The same for a request that a cancel can end. A transcription can take minutes, so its worker is killed at once.
    // A piece of a live stream is done within milliseconds: killed for each Escape, the worker would cost the next
    // dictation the time to load its model.
    WorkerResult<Response> round_trip(
        Request const&, SharedSamples, WorkerTime::duration limit, std::stop_token const& cancelled);

    // Stops the worker that failed, and judges its GPU.
    GpuVerdict handle_failure(std::string_view kind, WorkerError const&);
    // A text was made: a GPU that has failed once gets another chance.
    void note_success()
    {
        if (is_on_gpu())
            m_gpu_backend_strike = false;
    }

private:
    void publish_loaded(std::optional<LoadedInfo>);
    WorkerResult<TranscriptionWorker> start_and_load(ModelLoadSpec const&);
    // On the CPU alone once the GPU has failed, unless the user insists on a device.
    WorkerResult<TranscriptionWorker> start_and_load_where_possible();
    EngineResponse<LoadedInfo> start_worker_for_model();

    EngineShared& m_shared;
    std::optional<TranscriptionWorker> m_worker; // always with a loaded model
    std::optional<ModelLoadSpec> m_model;        // what should be loaded: outlives its workers
    std::uint64_t m_load_generation = 0;
    bool m_gpu_backend_strike = false;
};

// A worker without a model. What it lists goes to those who share the engine.
WorkerResult<TranscriptionWorker> start_worker(EngineShared&, bool cpu_only, bool list_devices);

}
