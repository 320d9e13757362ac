#pragma once
#include "libs/base/record.h"

namespace sorvek {

// Whether a speech model is loaded, and which, for pages.
struct ModelLoadStatus {
    bool is_loaded = false;
    std::optional<std::string> current_model;
};
template<>
Type const& type_of<ModelLoadStatus>();

}
