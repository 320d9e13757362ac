#pragma once
#include <span>
#include <string>

namespace sorvek {

// Runs in each page before the page's own scripts, and tells it in window.__TARVO_SYSTEM_LANGUAGES__ what to propose to
// a new user: up to three of the user's languages that can be transcribed, always English, and a Chinese script.
std::string system_languages_script(std::span<std::string const> system_languages);

}
