#include "src/engine_supervisor/recovery.h"

#include "libs/base/speech.h"

#include <algorithm>

namespace sorvek {

namespace {
    constexpr std::int64_t samples_a_millisecond = 16;

    WorkerTime::duration longer_of(WorkerTime::duration least, double factor, double samples)
    {
        std::chrono::duration<double> const by_length { factor * speech_seconds(samples) };
        return by_length > std::chrono::duration<double> { least }
            ? std::chrono::duration_cast<WorkerTime::duration>(by_length)
            : least;
    }
}

WorkerTime::duration run_limit(WorkerLimits const& limits, bool on_gpu, std::size_t samples)
{
    return on_gpu ? longer_of(limits.run_on_gpu, 10, static_cast<double>(samples))
                  : longer_of(limits.run_on_cpu, 20, static_cast<double>(samples));
}

WorkerTime::duration stream_limit(
    WorkerLimits const& limits, bool on_gpu, std::size_t new_samples, std::int64_t backlog_ms)
{
    auto const samples = static_cast<double>(new_samples)
        + static_cast<double>(samples_a_millisecond) * static_cast<double>(std::max<std::int64_t>(backlog_ms, 0));
    return on_gpu ? longer_of(limits.stream_on_gpu, 10, samples) : longer_of(limits.stream_on_cpu, 20, samples);
}

GpuVerdict judge_gpu(WorkerError::Kind failure, bool on_gpu, bool has_strike, bool is_pinned)
{
    if (!on_gpu)
        return GpuVerdict::NotOnGpu;
    if (failure == WorkerError::Kind::Backend && !has_strike)
        return GpuVerdict::Tolerated;
    return is_pinned ? GpuVerdict::Pinned : GpuVerdict::Unavailable;
}

Retry next_try(WorkerError::Kind failure, GpuVerdict verdict, bool is_pinned, bool gpu_unavailable, bool was_retried)
{
    if (is_pinned)
        return Retry::GiveUp;
    if (verdict == GpuVerdict::NotOnGpu)
        return failure == WorkerError::Kind::Crashed && !was_retried ? Retry::OnFreshWorker : Retry::GiveUp;
    if (!gpu_unavailable)
        return Retry::OnFreshGpuWorker;
    return was_retried ? Retry::GiveUp : Retry::OnFreshWorker;
}

}
