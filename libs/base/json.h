#pragma once
#include "libs/base/error.h"

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace sorvek {

// Why a JSON text or value was refused, told twice.
struct ReadError {
    // For the reply to whoever sent the value. It quotes what was found, so it must never be logged.
    std::string message;
    // The same without any value: keys, presets and passwords end up in the wrong place too.
    std::string log_message;

    Error for_log() const { return { Error::Kind::Malformed, log_message }; }
};
template<typename T>
using Reading = std::expected<T, ReadError>;

// A JSON value of any shape, as it was written: members keep their order, and a repeated key is there twice.
// Where the shape is known, describe it as a record instead (record.h).
//
//     auto const reply = parse_json<Json>(text);
//     auto const* content = (*reply)["choices"][0]["message"]["content"].text();   // null if anything on the way is
//     missing
//
//     Json body = Json::Object { { "model", model }, { "stream", false } };
//     post(address, json_text(body));
class Json {
public:
    struct Member;
    using Array = std::vector<Json>;
    using Object = std::vector<Member>;
    // What a container becomes that is nested more than max_depth deep. A reader fails only when it needs the value.
    struct TooDeep {
        bool operator==(TooDeep const&) const = default;
    };
    static constexpr std::size_t max_depth = 128;

    // The order is that of m_value.
    enum class Kind : std::uint8_t { Null, Boolean, Unsigned, Negative, Float, Text, Array, Object, TooDeep };

    Json() = default; // null
    template<std::integral T>
    Json(T value); // booleans too
    Json(double value);
    Json(std::string value);
    Json(std::string_view value);
    Json(char const* value);
    Json(Array value);
    Json(Object value);
    Json(TooDeep value);

    Kind kind() const { return static_cast<Kind>(m_value.index()); }
    bool is_null() const { return kind() == Kind::Null; }

    // Each gives the value if it is one of that kind. A number written with a point or an exponent is no integer.
    std::optional<bool> boolean() const;
    std::optional<std::uint64_t> unsigned_integer() const;
    std::optional<std::int64_t> integer() const;
    std::optional<double> number() const; // integers too
    std::string const* text() const { return std::get_if<std::string>(&m_value); }
    Array const* array() const { return std::get_if<Array>(&m_value); }
    Array* array() { return std::get_if<Array>(&m_value); }
    Object const* object() const { return std::get_if<Object>(&m_value); }
    Object* object() { return std::get_if<Object>(&m_value); }

    // The member or element, or null where there is none. Of repeated keys the last one counts.
    Json const& operator[](std::string_view key) const;
    Json const& operator[](std::size_t index) const;
    Json const& operator[](char const* key) const { return (*this)[std::string_view(key)]; }
    Json const& operator[](int index) const { return (*this)[static_cast<std::size_t>(index)]; }
    Json const* find(std::string_view key) const; // tells a missing member from a null one
    Json* find(std::string_view key);

    // Replaces the member or adds it at the end. The value must be an object.
    void set(std::string_view key, Json value);
    bool erase(std::string_view key); // False if there was none.
    // Orders the members of every object by the bytes of their keys, and keeps the last of repeated ones.
    void sort_keys();

    // Where the value begins in the text that it was parsed from, in bytes: what stands before it may be blank.
    std::uint32_t place() const { return m_place; }
    void set_place(std::uint32_t place) { m_place = place; }

    // Equal values in the same order. 1 and 1.0 differ.
    bool operator==(Json const&) const;

private:
    std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::string, Array, Object, TooDeep>
        m_value;
    std::uint32_t m_place = 0;
};

struct Json::Member {
    std::string key;
    Json value;
    bool operator==(Member const&) const = default;
};

// Here, where a member is known: the variant needs it.
template<std::integral T>
Json::Json(T value)
{
    if constexpr (std::same_as<T, bool>)
        m_value = value;
    else if (value < 0)
        m_value = static_cast<std::int64_t>(value);
    else
        m_value = static_cast<std::uint64_t>(value);
}
inline Json::Json(double value)
    : m_value(value)
{
}
inline Json::Json(std::string value)
    : m_value(std::move(value))
{
}
inline Json::Json(std::string_view value)
    : m_value(std::string(value))
{
}
inline Json::Json(char const* value)
    : m_value(std::string(value))
{
}
inline Json::Json(Array value)
    : m_value(std::move(value))
{
}
inline Json::Json(Object value)
    : m_value(std::move(value))
{
}
inline Json::Json(TooDeep value)
    : m_value(value)
{
}

}
