#pragma once
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace sorvek {

// A failure that a caller can act on and a reader can understand.
//
//     auto const text = read_file(path);
//     if (!text)
//         return std::unexpected(text.error().with_context("loading settings"));
//
// Messages never hold a transcript, a prompt, a custom word or a key: they end in the log.
struct Error {
    enum class Kind {
        Other,
        NotFound,
        AlreadyExists,
        Malformed,
        Unavailable, // not now: busy, gone, no rights, not installed
        TimedOut,
        Cancelled,
        Closed,
    };
    Kind kind = Kind::Other;
    std::string message;
    std::vector<std::string> causes {}; // outermost first

    explicit Error(std::string text)
        : message(std::move(text))
    {
    }
    Error(Kind k, std::string text, std::vector<std::string> why = {})
        : kind(k)
        , message(std::move(text))
        , causes(std::move(why))
    {
    }

    // The message and all its causes: "loading settings: reading settings.json: permission denied".
    std::string full_text() const;
    // The same failure, told from one layer further up. The kind stays.
    Error with_context(std::string what) const;

    bool operator==(Error const&) const = default;
};

template<typename T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(Error::Kind kind, std::string message)
{
    return std::unexpected(Error { kind, std::move(message) });
}
inline std::unexpected<Error> fail(std::string message) { return std::unexpected(Error { std::move(message) }); }

// The system's own text for an errno value: "Permission denied".
std::string system_error_text(int error_number);

}
