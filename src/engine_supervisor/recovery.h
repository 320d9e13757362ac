#pragma once
#include "src/engine_supervisor/worker_process.h"

// What the supervisor decides after a worker failed, and how long it waits. Nothing here acts.
namespace sorvek {

// The least a run may take, and more for long audio: ten times its length on a GPU, twenty times on the CPU.
WorkerTime::duration run_limit(WorkerLimits const&, bool on_gpu, std::size_t samples);
// The same for a stream's feed or finalize. `backlog_ms` is audio that the worker has and hasn't settled yet.
WorkerTime::duration stream_limit(WorkerLimits const&, bool on_gpu, std::size_t new_samples, std::int64_t backlog_ms);

// What a worker failure says about the GPU that its model ran on.
enum class GpuVerdict {
    NotOnGpu,
    Tolerated,   // The first failure of the backend: it gets one more chance. Remember the strike.
    Pinned,      // The user insists on this device.
    Unavailable, // Everything runs on the CPU from now on.
};
GpuVerdict judge_gpu(WorkerError::Kind, bool on_gpu, bool has_strike, bool is_pinned);

// What becomes of a transcription whose worker failed.
enum class Retry {
    GiveUp,
    OnFreshGpuWorker, // Doesn't count: a tolerated failure can come in between.
    OnFreshWorker,    // Counts: a request gets one of these.
};
// `gpu_unavailable` as it is after the verdict.
Retry next_try(WorkerError::Kind, GpuVerdict, bool is_pinned, bool gpu_unavailable, bool was_retried);

}
