#pragma once
#include "src/models/model_info.h"

namespace sorvek {

class Shell;

enum class ModelStateEventType { LoadingStarted, LoadingCompleted, LoadingFailed, Unloaded, SelectionChanged };
template<>
Type const& type_of<ModelStateEventType>();

// The payload of "model-state-changed": pages and tray follow by it which model is chosen and loaded.
struct ModelStateEvent {
    ModelStateEventType event_type = ModelStateEventType::Unloaded;
    std::optional<std::string> model_id {};
    std::optional<std::string> model_name {};
    std::optional<std::string> error {}; // what went wrong, or why the engine lost the model
};
template<>
Type const& type_of<ModelStateEvent>();

// To every page and listener. Any thread.
void emit_model_state_changed(Shell&, ModelStateEvent const&);
// A load that came to nothing. The model is empty when nobody knows the id.
void emit_model_loading_failed(Shell&, std::string id, std::optional<ModelInfo> const&, std::string error);

}
