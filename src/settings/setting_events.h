#pragma once
#include "libs/shell/events.h"
#include "src/settings/settings.h"

namespace sorvek {

// For pages and windows that show the same setting.
struct SettingChangedEvent {
    std::string setting; // its name in the file
    Json value;
};
template<>
Type const& type_of<SettingChangedEvent>();
inline constexpr Event<SettingChangedEvent> settings_changed { "settings-changed" };
inline constexpr Event<Theme> theme_changed { "theme-changed" };
// After each writing of the file: why it failed, or null.
inline constexpr Event<std::optional<std::string>> settings_write_outcome { "settings-write-outcome" };

}
