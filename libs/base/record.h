#pragma once
#include "libs/base/json.h"

#include <array>
#include <filesystem>
#include <map>
#include <span>
#include <type_traits>

// Records, enums and unions that are described once. Reading, writing and log texts follow from the description, and
// so do the TypeScript types of the pages.
//
//     struct Prompt {                                                   // prompt.h
//         std::string id;
//         std::string text;
//         std::optional<std::string> note; // An absent member keeps the first value that stands here.
//     };
//     template<> Type const& type_of<Prompt>();
//
//     template<> Type const& type_of<Prompt>()                          // prompt.cpp
//     {
//         static constexpr Field fields[] = {
//             field<&Prompt::id>("id", "Identity.", Field::Required),
//             field<&Prompt::text>("text", "What the model is asked.", Field::Required | Field::Secret),
//             field<&Prompt::note>("note", "Shown below the name."),
//         };
//         static constexpr Type type = record<Prompt>("Prompt", "One post-processing prompt.", fields);
//         return type;
//     }
//
//     Reading<Prompt> prompt = parse_json<Prompt>(R"({"id":"a","text":"b"})");
//     json_text(*prompt)   // {"id":"a","text":"b","note":null}
//     log_text(*prompt)    // Prompt { id: "a", text: "[REDACTED]", note: None }
//
// Whoever includes prompt.h compiles no more than the declaration. Members may be booleans, numbers, enums, texts,
// paths, other described types, Json, and std::optional, std::vector and std::map (with text keys) of all these.
namespace sorvek {

struct Type;
class ValueReader;
template<typename T>
concept Enum = std::is_enum_v<T>;

// The description of T. Described types specialise it; declare that right after the type, before its first use.
template<typename T>
Type const& type_of();
template<>
Type const& type_of<std::filesystem::path>();

// Reads T from a value of a tree. Members come in any order, unknown ones are skipped whatever they hold, and a record
// may also stand as an array of its members' values.
template<typename T>
Reading<T> read_json(Json const& value);
// Reads T from a text that holds nothing else but white space. Its errors name the line and column.
template<typename T>
Reading<T> parse_json(std::string_view text);

// Compact, in declared order, with every member. Invalid UTF-8 becomes U+FFFD, a number that isn't finite null.
template<typename T>
std::string json_text(T const& value);
template<typename T>
std::string pretty_json_text(T const& value); // with two blanks for each level, and no line end at the end
// The tree for the settings file: keys sorted at every level, single precision widened, secrets as they may be stored.
template<typename T>
Json stored_json(T const& value);
// For people who read logs. Texts and numbers in secret members show as "[REDACTED]".
template<typename T>
std::string log_text(T const& value);

// An enum's stored name, and the value that a name stands for.
template<Enum T>
std::string_view enum_name(T value);
template<Enum T>
std::optional<T> enum_value(std::string_view name);

// ---- Describing a type ----

// One member of a record.
struct Field {
    enum Flag : unsigned {
        None = 0,
        Required = 1,  // An object without it is refused.
        Secret = 2,    // Never shown in a log.
        Omittable = 4, // Pages may leave it out: `key?: type`.
    };
    using Read = bool (*)(ValueReader&, Json const&, void* member);

    std::string_view key;
    std::string_view documentation;
    Type const& (*type)();
    unsigned flags;
    void* (*member)(void* record);
    Read read = nullptr;                            // its own reader, in place of the type's
    void (*compute_absent)(void* member) = nullptr; // where the first value costs something

    bool is(Flag flag) const { return flags & flag; }
};
constexpr Field::Flag operator|(Field::Flag a, Field::Flag b)
{
    return static_cast<Field::Flag>(static_cast<unsigned>(a) | static_cast<unsigned>(b));
}

// A field<…>() that can still be given what only a few members need.
template<typename Member>
struct FieldOf : Field {
    // bool function(ValueReader&, Json const&, Member& into): reads the member its own way.
    template<auto function>
    constexpr FieldOf read_by() const
    {
        auto changed = *this;
        changed.read = [](ValueReader& reader, Json const& value, void* member) {
            return function(reader, value, *static_cast<Member*>(member));
        };
        return changed;
    }
    // Member function(): the value of an absent member. Called only when it is absent.
    template<auto function>
    constexpr FieldOf absent_is() const
    {
        auto changed = *this;
        changed.compute_absent = [](void* member) { *static_cast<Member*>(member) = function(); };
        return changed;
    }
};

template<auto member>
constexpr auto field(std::string_view key, std::string_view documentation = {}, Field::Flag flags = Field::None);
template<auto member>
constexpr auto field(std::string_view key, Field::Flag flags);

// One name of an enum.
struct EnumName {
    std::string_view name;
    std::int64_t value;
    std::string_view documentation;
    std::string_view log_name; // Empty: made from the name, "push_to_talk" gives PushToTalk.
    bool is_alias = false;     // read, never written

    template<Enum T>
    constexpr EnumName(std::string_view stored, T v, std::string_view doc = {}, std::string_view logged = {})
        : name(stored)
        , value(static_cast<std::int64_t>(v))
        , documentation(doc)
        , log_name(logged)
    {
    }
    // A further name for a value, such as one that older versions stored.
    static constexpr EnumName alias(std::string_view name, auto value)
    {
        EnumName further(name, value);
        further.is_alias = true;
        return further;
    }
};

// One alternative of a std::variant.
struct Variant {
    enum class Payload : std::uint8_t {
        Nothing, // "Ok", or {"Ok":null}
        Value,   // {"Error":"…"}
        Fields,  // {"Fed":{"update":…,"text":null}}: the members belong to the variant
    };

    std::string_view name;
    std::string_view documentation;
    Payload payload;
    Type const& (*type)();                   // of the value, or of the record with the fields
    void* (*emplace)(void* variant);         // Makes the variant hold this alternative; gives its payload.
    void const* (*get)(void const* variant); // Its payload, or null if the variant holds another one.
};

// An alternative that is an empty struct has no payload, any other one is the payload itself.
template<typename Union, typename Alternative>
constexpr Variant variant(std::string_view name, std::string_view documentation = {});
// The payload is one member of the alternative: for alternatives that would otherwise have the same type.
template<typename Union, auto member>
constexpr Variant variant(std::string_view name, std::string_view documentation = {});
// The members of the alternative, a record, belong to the variant. Unions with a tag inside have only such variants and
// those without a payload.
template<typename Union, typename Alternative>
constexpr Variant variant_with_fields(std::string_view name, std::string_view documentation = {});

// What a type looks like. Walk it to make anything else from the same description:
//
//     for (Field const& field : type_of<Prompt>().fields)
//         declaration += fmt::format("{}: {};", field.key, name_for_pages(field.type()));
struct Type {
    enum class Kind : std::uint8_t {
        Nothing, // always null
        Boolean,
        Signed,
        Unsigned,
        Float,
        Text,
        Any, // Json
        Optional,
        List,
        Map,
        Record,
        Enum,
        Union,
    };
    // How many values a record needs that stands as an array.
    enum class ShortArray : std::uint8_t {
        KeepsRest, // Members that aren't required may be missing from the end.
        Fails,     // All of them.
    };

    static constexpr std::size_t max_fields = 128;

    Kind kind;
    std::uint32_t size;       // of the C++ type
    std::string_view name {}; // "u16", "AppSettings"; empty for lists, maps and optionals without a name
    std::string_view documentation {};
    Type const& (*element)() = nullptr;   // of an Optional, List or Map
    std::span<Field const> fields {};     // of a Record
    std::span<EnumName const> names {};   // of an Enum, in the order in which errors list them
    std::span<Variant const> variants {}; // of a Union
    std::string_view tag {};              // of a Union: the key that holds the variant's name; empty: written outside
    ShortArray short_array = ShortArray::KeepsRest;
    Field::Read read = nullptr; // its own reader

    // How reader and writer reach the parts of a value. Set are only those that the kind needs.
    struct Access {
        struct Items {
            void const* first;
            std::size_t count;
        };
        using Visitor = void (*)(void* context, std::string_view key, void const* value);

        void* (*resize)(void* list, std::size_t count) = nullptr; // gives the first item
        Items (*items)(void const* list) = nullptr;
        void (*clear)(void* map_or_optional) = nullptr;
        void* (*insert)(void* map, std::string const& key) = nullptr; // gives the value, as new
        void (*visit)(void const* map, void* context, Visitor) = nullptr;
        void* (*engage)(void* optional) = nullptr;                        // gives the value, as new
        void const* (*value)(void const* optional) = nullptr;             // null: none
        void (*from_text)(void* into, std::string const& text) = nullptr; // null: the type is std::string
        std::string (*to_text)(void const* from, bool stored) = nullptr;
    };
    Access access {};

    // bool function(ValueReader&, Json const&, T& into): reads the type its own way.
    template<typename T, auto function>
    constexpr Type read_by() const;
};

template<typename T>
constexpr Type record(std::string_view name, std::string_view documentation, std::span<Field const> fields,
    Type::ShortArray short_array = Type::ShortArray::KeepsRest);
template<typename T>
constexpr Type enumeration(std::string_view name, std::string_view documentation, std::span<EnumName const> names);
// A std::variant. With a tag, the variant's name stands in the object beside its fields.
template<typename T>
constexpr Type union_type(std::string_view name, std::string_view documentation, std::span<Variant const> variants,
    std::string_view tag = {});
// A map that the pages know by a name of its own.
template<typename T>
constexpr Type named_map(std::string_view name, std::string_view documentation);
// A class that is a text in JSON. `T from_text(std::string const&)`, `std::string to_text(T const&, bool stored)`.
template<typename T, auto from_text, auto to_text>
constexpr Type text_type(std::string_view name = {}, std::string_view documentation = {});

// What a member's or type's own reader refuses a value with. Every refusal returns false, for the reader to pass on:
//
//     bool read_gpu_device(ValueReader& reader, Json const& value, std::optional<std::string>& into)
//     {
//         if (value.number()) // from a time when this was a position
//             return true;
//         if (value.boolean() || value.array() || value.object())
//             return reader.refuse(value, "transcribe GPU device must be a string, integer, or null");
//         return reader.read(value, into);
//     }
class ValueReader {
public:
    bool invalid_type(Json const& found, std::string_view expected);  // "invalid type: {found}, expected {expected}"
    bool invalid_value(Json const& found, std::string_view expected); // "invalid value: {found}, expected {expected}"
    bool unknown_name(Json const& found, std::string_view name, Type const& type);
    bool refuse(Json const& found, std::string reason); // The reason is logged too: it quotes nothing.

    // The usual rules of the type, without its own reader.
    template<typename T>
    bool read(Json const& value, T& into);
    // The same for an integer that errors call by another name.
    bool read_unsigned(Json const& value, std::uint64_t& into, std::string_view expected);

    bool read(Type const&, Json const& value, void* into);
    bool read_by_kind(Type const&, Json const& value, void* into);
    // Valid after a refusal: the error, and where the refused value begins.
    ReadError error;
    std::uint32_t place = 0;

private:
    friend struct RecordReader;
    bool fail(Json const& at, std::string message, std::string log_message);
};

// A reader for floats where null stands for "not a number", as it is written.
bool read_float_or_nan(ValueReader&, Json const&, float& into);

}

#include "libs/base/record_impl.h"
