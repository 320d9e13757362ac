#pragma once
#include "libs/shell/events.h"
#include "src/models/model_info.h"

namespace sorvek {

enum class ModelStateEventType { LoadingStarted, LoadingCompleted, LoadingFailed, Unloaded, SelectionChanged };
template<>
Type const& type_of<ModelStateEventType>();

// Pages and tray follow by it which model is chosen and loaded.
struct ModelStateEvent {
    ModelStateEventType event_type = ModelStateEventType::Unloaded;
    std::optional<std::string> model_id {};
    std::optional<std::string> model_name {};
    std::optional<std::string> error {}; // what went wrong, or why the engine lost the model
};
template<>
Type const& type_of<ModelStateEvent>();
inline constexpr Event<ModelStateEvent> model_state_changed { "model-state-changed" };

struct DownloadFailedEvent {
    std::string model_id;
    std::string error;
};
template<>
Type const& type_of<DownloadFailedEvent>();

// These carry the model's id. Its download ends with one of the first three.
inline constexpr Event<std::string> model_download_complete { "model-download-complete" };
inline constexpr Event<std::string> model_download_cancelled { "model-download-cancelled" };
inline constexpr Event<DownloadFailedEvent> model_download_failed { "model-download-failed" };
inline constexpr Event<std::string> model_verification_started { "model-verification-started" };
inline constexpr Event<std::string> model_verification_completed { "model-verification-completed" };
inline constexpr Event<std::string> model_deleted { "model-deleted" };
inline constexpr Event<> models_updated { "models-updated" }; // Which models there are has changed.

// To every page and listener. Any thread.
void emit_model_state_changed(Shell&, ModelStateEvent const&);
// A load that came to nothing. The model is empty when nobody knows the id.
void emit_model_loading_failed(Shell&, std::string id, std::optional<ModelInfo> const&, std::string error);

}
