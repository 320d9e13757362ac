#pragma once
#include "libs/shell/events.h"

namespace sorvek {

// ---- Events about running transcriptions ----

// Live text, for the overlay.
struct StreamTextEvent {
    std::string committed; // only grows
    std::string tentative; // may still change
};
template<>
Type const& type_of<StreamTextEvent>();
template<>
constexpr std::string_view event_name<StreamTextEvent> = "stream-text-event";

enum class StreamPhase {
    Listening, // Pages begin here; it is never sent.
    Working,
};
enum class StreamWorkKind { Transcribing, Polishing };
struct StreamPhaseEvent {
    StreamPhase phase = StreamPhase::Working;
    std::optional<StreamWorkKind> kind;
};
template<>
Type const& type_of<StreamPhase>();
template<>
Type const& type_of<StreamWorkKind>();
template<>
Type const& type_of<StreamPhaseEvent>();
template<>
constexpr std::string_view event_name<StreamPhaseEvent> = "stream-phase-event";

// How far the background transcription of a history entry is.
namespace job_status {
    struct Queued { };
    struct Running {
        std::uint8_t percent = 0;
    };
    struct Finished { }; // done or cancelled
    struct Failed {
        std::string error;
    };
}
using TranscriptionJobStatus
    = std::variant<job_status::Queued, job_status::Running, job_status::Finished, job_status::Failed>;
struct TranscriptionJob {
    std::int64_t entry_id = 0;
    TranscriptionJobStatus status;
};
template<>
Type const& type_of<TranscriptionJobStatus>();
template<>
Type const& type_of<TranscriptionJob>();
template<>
constexpr std::string_view event_name<TranscriptionJob> = "transcription-job";

// ---- What pages ask about models ----

struct ModelLoadStatus {
    bool is_loaded = false;
    std::optional<std::string> current_model;
};
template<>
Type const& type_of<ModelLoadStatus>();

struct GpuDeviceOption {
    std::string id; // AppSettings::transcribe_gpu_device
    std::string name;
    std::uint64_t total_vram_mb = 0;
};
struct AvailableAccelerators {
    std::vector<std::string> transcribe;
    std::vector<GpuDeviceOption> gpu_devices;
};
template<>
Type const& type_of<GpuDeviceOption>();
template<>
Type const& type_of<AvailableAccelerators>();

}
