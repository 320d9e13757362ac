#include "src/transcription/model_load_status.h"

namespace sorvek {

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

}
