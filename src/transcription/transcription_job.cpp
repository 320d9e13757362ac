#include "src/transcription/transcription_job.h"

namespace sorvek {

template<>
Type const& type_of<job_status::Running>()
{
    static constexpr Field fields[]
        = { field<&job_status::Running::percent>("percent", "`percent` of the audio is transcribed.") };
    static constexpr Type type = record<job_status::Running>("", "", fields);
    return type;
}

template<>
Type const& type_of<job_status::Failed>()
{
    static constexpr Field fields[] = { field<&job_status::Failed::error>("error", "") };
    static constexpr Type type = record<job_status::Failed>("", "", fields);
    return type;
}

template<>
Type const& type_of<TranscriptionJobStatus>()
{
    using Status = TranscriptionJobStatus;
    static constexpr Variant variants[] = {
        variant<Status, job_status::Queued>("queued", "Waiting behind another job."),
        variant_with_fields<Status, job_status::Running>("running"),
        variant<Status, job_status::Finished>("finished", "The entry has its new text, or the job was cancelled."),
        variant_with_fields<Status, job_status::Failed>("failed"),
    };
    static constexpr Type type = union_type<Status>("TranscriptionJobStatus", "", variants, "state");
    return type;
}

template<>
Type const& type_of<TranscriptionJob>()
{
    static constexpr Field fields[] = {
        field<&TranscriptionJob::entry_id>("entry_id", ""),
        field<&TranscriptionJob::status>("status", ""),
    };
    static constexpr Type type
        = record<TranscriptionJob>("TranscriptionJob", "A background transcription of one History entry.", fields);
    return type;
}

}
