#pragma once
#include "libs/base/error.h"

#include <string>
#include <string_view>

namespace sorvek {

// Secrets for files that others might read: only this user on this machine can turn the protected form back.
// Any thread. The errors never hold the secret.

// "protected:v1:" and Base64. Fails if this machine's key can be neither read nor made: then store nothing.
Result<std::string> protect(std::string_view secret);
// Fails for a text that another user or machine has protected.
Result<std::string> unprotect(std::string_view text);
bool is_protected(std::string_view text);

}
