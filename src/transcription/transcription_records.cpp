#include "src/transcription/transcription_records.h"

namespace sorvek {

template<>
Type const& type_of<StreamTextEvent>()
{
    static constexpr Field fields[] = {
        field<&StreamTextEvent::committed>("committed", "", Field::Secret),
        field<&StreamTextEvent::tentative>("tentative", "", Field::Secret),
    };
    static constexpr Type type = record<StreamTextEvent>("StreamTextEvent",
        "Live transcription snapshot emitted to the overlay during a streaming run.\n"
        "`committed` is the append-only, flicker-free prefix; `tentative` is the\n"
        "volatile suffix the model may still rewrite.",
        fields);
    return type;
}

template<>
Type const& type_of<StreamPhase>()
{
    static constexpr EnumName names[] = {
        { "listening", StreamPhase::Listening,
            "Receiving audio or live text, or waiting for the stream to begin.\n"
            "The core never emits this phase: the pages begin in it, and the core\n"
            "emits only the transitions away from it." },
        { "working", StreamPhase::Working, "Finalizing or post-processing — show a spinner." },
    };
    static constexpr Type type = enumeration<StreamPhase>(
        "StreamPhase", "Phase of the streaming overlay card, emitted to drive its UI state.", names);
    return type;
}

template<>
Type const& type_of<StreamWorkKind>()
{
    static constexpr EnumName names[] = {
        { "transcribing", StreamWorkKind::Transcribing },
        { "polishing", StreamWorkKind::Polishing },
    };
    static constexpr Type type = enumeration<StreamWorkKind>(
        "StreamWorkKind", "Semantic kind of \"working\" phase, used to localize the spinner label.", names);
    return type;
}

template<>
Type const& type_of<StreamPhaseEvent>()
{
    static constexpr Field fields[] = {
        field<&StreamPhaseEvent::phase>("phase", ""),
        field<&StreamPhaseEvent::kind>("kind", "Present only when `phase` is `Working`.", Field::Omittable),
    };
    static constexpr Type type = record<StreamPhaseEvent>(
        "StreamPhaseEvent", "Emitted to switch the streaming overlay to a working spinner.", fields);
    return type;
}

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

template<>
Type const& type_of<ModelLoadStatus>()
{
    static constexpr Field fields[] = {
        field<&ModelLoadStatus::is_loaded>("is_loaded", ""),
        field<&ModelLoadStatus::current_model>("current_model", ""),
    };
    static constexpr Type type = record<ModelLoadStatus>("ModelLoadStatus", "", fields);
    return type;
}

template<>
Type const& type_of<GpuDeviceOption>()
{
    static constexpr Field fields[] = {
        field<&GpuDeviceOption::id>("id", ""),
        field<&GpuDeviceOption::name>("name", ""),
        field<&GpuDeviceOption::total_vram_mb>("total_vram_mb", ""),
    };
    static constexpr Type type = record<GpuDeviceOption>("GpuDeviceOption", "", fields);
    return type;
}

template<>
Type const& type_of<AvailableAccelerators>()
{
    static constexpr Field fields[] = {
        field<&AvailableAccelerators::transcribe>("transcribe", ""),
        field<&AvailableAccelerators::gpu_devices>("gpu_devices", ""),
    };
    static constexpr Type type = record<AvailableAccelerators>("AvailableAccelerators", "", fields);
    return type;
}

}
