/*
 * Flattens an error with its causes into one line, and wraps an error so that its old message
 * becomes the first cause.
 */
#include "libs/base/error.h"

#include <system_error>

namespace sorvek {

std::string Error::full_text() const
{
    auto text = message;
    for (auto const& cause : causes)
        text.append(": ").append(cause);
    return text;
}

Error Error::with_context(std::string what) const
{
    std::vector<std::string> why { message };
    why.insert(why.end(), causes.begin(), causes.end());
    return { kind, std::move(what), std::move(why) };
}

std::string system_error_text(int error_number) { return std::generic_category().message(error_number); }

}
