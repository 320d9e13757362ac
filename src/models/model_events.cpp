#include "src/models/model_events.h"

namespace sorvek {

template<>
Type const& type_of<ModelStateEventType>()
{
    using enum ModelStateEventType;
    static constexpr EnumName names[] = {
        { "loading_started", LoadingStarted },
        { "loading_completed", LoadingCompleted },
        { "loading_failed", LoadingFailed },
        { "unloaded", Unloaded },
        { "selection_changed", SelectionChanged, "Another model was chosen, and will be loaded when it is needed." },
    };
    static constexpr Type type
        = enumeration<ModelStateEventType>("ModelStateEventType", "What happened to the model.", names);
    return type;
}

template<>
Type const& type_of<ModelStateEvent>()
{
    static constexpr Field fields[] = {
        field<&ModelStateEvent::event_type>("event_type", "What happened.", Field::Required),
        field<&ModelStateEvent::model_id>("model_id", "The model that it happened to."),
        field<&ModelStateEvent::model_name>("model_name", "The model's name to show."),
        field<&ModelStateEvent::error>("error", "What went wrong, or why the model was dropped."),
    };
    static constexpr Type type
        = record<ModelStateEvent>("ModelStateEvent", "A change of the speech model's state.", fields);
    return type;
}

template<>
Type const& type_of<DownloadFailedEvent>()
{
    static constexpr Field fields[] = {
        field<&DownloadFailedEvent::model_id>("model_id", ""),
        field<&DownloadFailedEvent::error>("error", ""),
    };
    static constexpr Type type
        = record<DownloadFailedEvent>("DownloadFailedEvent", "Why a model didn't arrive.", fields);
    return type;
}

void emit_model_state_changed(Shell& shell, ModelStateEvent const& event) { shell.emit(model_state_changed, event); }

void emit_model_loading_failed(Shell& shell, std::string id, std::optional<ModelInfo> const& model, std::string error)
{
    emit_model_state_changed(shell,
        {
            .event_type = ModelStateEventType::LoadingFailed,
            .model_id = std::move(id),
            .model_name = model ? std::optional { model->name } : std::nullopt,
            .error = std::move(error),
        });
}

}
