#pragma once
#include "libs/shell/events.h"

namespace sorvek {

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
inline constexpr Event<TranscriptionJob> transcription_job { "transcription-job" };

}
