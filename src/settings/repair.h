#pragma once
#include "src/settings/settings.h"

#include <span>

// What puts stored settings right. Each function changes the settings in place and tells whether it did.
namespace sorvek {

// `stored` is the value that the settings were read from: only there can be seen what an older version didn't know.
bool apply_settings_migrations(AppSettings&, Json const& stored, std::span<std::string const> system_languages);
bool add_missing_bindings(AppSettings&);
// Adds built-in providers that are new, and corrects what the program knows better than an old file.
bool ensure_post_process_defaults(AppSettings&);

// Reads member by member what can't be read as a whole: a member that is refused keeps its default.
AppSettings salvage_settings(Json const& stored);

}
