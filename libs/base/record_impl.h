/*
 * Builds Type descriptions of C++ types at compile time and carries typed calls over to untyped
 * code. plain_type covers numbers, text, optionals, vectors and maps by itself, while record,
 * enumeration, union_type, named_map and text_type build the descriptions that are given by hand.
 * Descriptions reach into values through captureless lambdas that cast a void* back to the real
 * type, so the pointer handed in must point at exactly that type. read_json, parse_json and the
 * writing templates pass the description and the value's address to the functions in detail.
 */
#pragma once
// The templates behind record.h. They only tell the reader and the writer where the parts of a value lie; all rules are
// there.
#include "libs/base/record.h"

#include <stdexcept>

namespace sorvek::detail {

template<typename T>
struct MemberPointer;
// Takes a member pointer's type apart, so that field() and variant() need only the pointer. An
// inherited member yields the base class that declares it, not the derived one.
template<typename Record, typename Value>
struct MemberPointer<Value Record::*> {
    using record = Record;
    using value = Value;
};

template<typename T>
constexpr bool is_optional = false;
template<typename T>
constexpr bool is_optional<std::optional<T>> = true;
template<typename T>
constexpr bool is_vector = false;
template<typename T>
constexpr bool is_vector<std::vector<T>> = true;
// Keys must be std::string because insert and visit pass them as strings. Asking for mapped_type
// keeps out std::set<std::string>, which has a key_type too.
template<typename T>
concept TextMap = std::same_as<typename T::key_type, std::string> && requires
{
    typename T::mapped_type;
};

template<typename T>
constexpr std::string_view number_name()
{
    if constexpr (std::is_floating_point_v<T>)
        return sizeof(T) == 4 ? "f32" : "f64";
    constexpr std::string_view names[2][4] = { { "u8", "u16", "u32", "u64" }, { "i8", "i16", "i32", "i64" } };
    // Sizes 1, 2 and 4 halve to the indexes 0, 1 and 2, but 8 would give 4, past the end of the
    // row, so it is set to 3. A signed integer of 4 bytes takes row 1, column 2: "i32".
    return names[std::is_signed_v<T>][sizeof(T) == 8 ? 3 : sizeof(T) / 2];
}

template<typename Map>
constexpr Type map_type()
{
    // The element is the address of the function type_of, not its result. Building this
    // description therefore doesn't need the element's description, and a type can contain itself
    // through a container.
    Type type { .kind = Type::Kind::Map, .size = sizeof(Map), .element = &type_of<typename Map::mapped_type> };
    type.access.clear = [](void* map) { static_cast<Map*>(map)->clear(); };
    type.access.insert = [](void* map, std::string const& key) -> void* {
        // For a known key this gives back the old value. Without the reset that follows,
        // {"a":{"x":1},"a":{}} would leave x at 1 from the first "a" when x isn't required.
        auto& value = (*static_cast<Map*>(map))[key];
        value = {}; // Of repeated keys the last one counts.
        return &value;
    };
    type.access.visit = [](void const* map, void* context, Type::Access::Visitor visitor) {
        for (auto const& [key, value] : *static_cast<Map const*>(map))
            visitor(context, key, &value);
    };
    return type;
}

template<typename List>
constexpr Type list_type()
{
    using Item = typename List::value_type;
    static_assert(!std::same_as<Item, bool>, "std::vector<bool> has no addressable items");
    Type type { .kind = Type::Kind::List, .size = sizeof(List), .element = &type_of<Item> };
    type.access.resize = [](void* list, std::size_t count) -> void* {
        // Clearing first makes resize build every item anew. Items that were already in the list
        // would otherwise survive and show through where the JSON leaves a field out.
        static_cast<List*>(list)->clear();
        static_cast<List*>(list)->resize(count);
        return static_cast<List*>(list)->data();
    };
    type.access.items = [](void const* list) -> Type::Access::Items {
        return { static_cast<List const*>(list)->data(), static_cast<List const*>(list)->size() };
    };
    return type;
}

template<typename Optional>
constexpr Type optional_type()
{
    Type type {
        .kind = Type::Kind::Optional, .size = sizeof(Optional), .element = &type_of<typename Optional::value_type>
    };
    type.access.clear = [](void* optional) { static_cast<Optional*>(optional)->reset(); };
    type.access.engage = [](void* optional) -> void* { return &static_cast<Optional*>(optional)->emplace(); };
    type.access.value = [](void const* optional) -> void const* {
        auto const& value = *static_cast<Optional const*>(optional);
        return value ? &*value : nullptr;
    };
    return type;
}

// The types that need no description of their own.
template<typename T>
constexpr Type plain_type()
{
    using Kind = Type::Kind;
    // The order of the branches matters: std::integral accepts bool too, so bool has to be caught
    // before it. The condition of the static_assert depends on T, so it fires only for a type that
    // matches no branch.
    if constexpr (std::same_as<T, std::monostate>)
        return { .kind = Kind::Nothing, .size = sizeof(T) };
    else if constexpr (std::same_as<T, bool>)
        return { .kind = Kind::Boolean, .size = sizeof(T) };
    else if constexpr (std::floating_point<T>)
        return { .kind = Kind::Float, .size = sizeof(T), .name = number_name<T>() };
    else if constexpr (std::integral<T>)
        return {
            .kind = std::is_signed_v<T> ? Kind::Signed : Kind::Unsigned, .size = sizeof(T), .name = number_name<T>()
        };
    else if constexpr (std::same_as<T, std::string>)
        return { .kind = Kind::Text, .size = sizeof(T) };
    else if constexpr (std::same_as<T, Json>)
        return { .kind = Kind::Any, .size = sizeof(T) };
    else if constexpr (is_optional<T>)
        return optional_type<T>();
    else if constexpr (is_vector<T>)
        return list_type<T>();
    else if constexpr (TextMap<T>)
        return map_type<T>();
    else
        static_assert(!sizeof(T), "declare `template<> Type const& type_of<T>();` beside this type and define it");
}

// Each works on the value that `type` describes.
std::optional<ReadError> read_tree(Type const& type, Json const& value, void* into);
// No error means success. After an error the target may be partly filled and has to be dropped, as
// read_json and parse_json do.
std::optional<ReadError> read_text(Type const& type, std::string_view text, void* into);
std::string write_text(Type const& type, void const* value, bool pretty);
Json write_stored(Type const& type, void const* value);
std::string write_log(Type const& type, void const* value);
EnumName const* find_name(Type const& type, std::int64_t value);
EnumName const* find_name(Type const& type, std::string_view name);

}

namespace sorvek {

template<typename T>
Type const& type_of()
{
    static constexpr Type type = detail::plain_type<T>();
    return type;
}

template<typename T>
Reading<T> read_json(Json const& value)
{
    // The result starts out holding a default T that is filled in place. A field that may be
    // absent and is absent thus keeps the default its class gives it, unless the field computes
    // one.
    Reading<T> result;
    if (auto error = detail::read_tree(type_of<T>(), value, &*result))
        return std::unexpected(std::move(*error));
    return result;
}

template<typename T>
Reading<T> parse_json(std::string_view text)
{
    Reading<T> result;
    if (auto error = detail::read_text(type_of<T>(), text, &*result))
        return std::unexpected(std::move(*error));
    return result;
}

template<typename T>
std::string json_text(T const& value)
{
    return detail::write_text(type_of<T>(), &value, false);
}

template<typename T>
std::string pretty_json_text(T const& value)
{
    return detail::write_text(type_of<T>(), &value, true);
}

template<typename T>
Json stored_json(T const& value)
{
    return detail::write_stored(type_of<T>(), &value);
}

template<typename T>
std::string log_text(T const& value)
{
    return detail::write_log(type_of<T>(), &value);
}

template<Enum T>
std::string_view enum_name(T value)
{
    auto const* found = detail::find_name(type_of<T>(), static_cast<std::int64_t>(value));
    return found ? found->name : std::string_view();
}

template<Enum T>
std::optional<T> enum_value(std::string_view name)
{
    if (auto const* found = detail::find_name(type_of<T>(), name))
        return static_cast<T>(found->value);
    return {};
}

template<auto member>
constexpr auto field(std::string_view key, std::string_view documentation, Field::Flag flags)
{
    using Record = typename detail::MemberPointer<decltype(member)>::record;
    using Value = typename detail::MemberPointer<decltype(member)>::value;
    // The member pointer is a template argument, so the lambda captures nothing and converts to a
    // plain function pointer. It casts to the class that declares the member, so it must be handed
    // the address of that class.
    return FieldOf<Value> { Field {
        .key = key,
        .documentation = documentation,
        .type = &type_of<Value>,
        .flags = flags,
        .member = [](void* record) -> void* { return &(static_cast<Record*>(record)->*member); },
    } };
}

template<auto member>
constexpr auto field(std::string_view key, Field::Flag flags)
{
    return field<member>(key, {}, flags);
}

// emplace destroys what the union held and returns the new alternative for the reader to fill; get
// returns null while another one is held. Both select by type, so Alternative must occur exactly
// once in the union.
template<typename Union, typename Alternative>
constexpr Variant variant(std::string_view name, std::string_view documentation)
{
    Variant variant {
        .name = name,
        .documentation = documentation,
        .payload = Variant::Payload::Nothing,
        .type = &type_of<std::monostate>,
        .emplace = [](void* to) -> void* { return &static_cast<Union*>(to)->template emplace<Alternative>(); },
        .get
        = [](void const* from) -> void const* { return std::get_if<Alternative>(static_cast<Union const*>(from)); },
    };
    if constexpr (!std::is_empty_v<Alternative>) {
        variant.payload = Variant::Payload::Value;
        variant.type = &type_of<Alternative>;
    }
    return variant;
}

// For an alternative that wraps one member: the payload is that member's value alone. With the
// name "Fed" and an integer member count, the JSON is {"Fed":3}, not {"Fed":{"count":3}}.
template<typename Union, auto member>
constexpr Variant variant(std::string_view name, std::string_view documentation)
{
    using Alternative = typename detail::MemberPointer<decltype(member)>::record;
    return {
        .name = name,
        .documentation = documentation,
        .payload = Variant::Payload::Value,
        .type = &type_of<typename detail::MemberPointer<decltype(member)>::value>,
        .emplace
        = [](void* to) -> void* { return &(static_cast<Union*>(to)->template emplace<Alternative>().*member); },
        .get = [](void const* from) -> void const* {
            auto const* held = std::get_if<Alternative>(static_cast<Union const*>(from));
            return held ? &(held->*member) : nullptr;
        },
    };
}

template<typename Union, typename Alternative>
constexpr Variant variant_with_fields(std::string_view name, std::string_view documentation)
{
    auto result = variant<Union, Alternative>(name, documentation);
    // Set even for an empty alternative, which variant() describes as Nothing. It is then read
    // from {"Name":{}} and no longer from the bare "Name".
    result.payload = Variant::Payload::Fields;
    result.type = &type_of<Alternative>;
    return result;
}

template<typename T>
constexpr Type record(
    std::string_view name, std::string_view documentation, std::span<Field const> fields, Type::ShortArray short_array)
{
    return {
        .kind = Type::Kind::Record,
        .size = sizeof(T),
        .name = name,
        .documentation = documentation,
        .fields = fields,
        .short_array = short_array,
    };
}

template<typename T>
constexpr Type enumeration(std::string_view name, std::string_view documentation, std::span<EnumName const> names)
{
    static_assert(std::is_enum_v<T>);
    return {
        .kind = Type::Kind::Enum, .size = sizeof(T), .name = name, .documentation = documentation, .names = names
    };
}

// With an empty tag the JSON is "Name" or {"Name":value}. With a tag such as "type" the name is a
// member beside the others, as in {"type":"Name","x":1}.
template<typename T>
constexpr Type union_type(
    std::string_view name, std::string_view documentation, std::span<Variant const> variants, std::string_view tag)
{
    return {
        .kind = Type::Kind::Union,
        .size = sizeof(T),
        .name = name,
        .documentation = documentation,
        .variants = variants,
        .tag = tag,
    };
}

template<typename T>
constexpr Type named_map(std::string_view name, std::string_view documentation)
{
    auto type = detail::map_type<T>();
    type.name = name;
    type.documentation = documentation;
    return type;
}

template<typename T, auto from_text, auto to_text>
constexpr Type text_type(std::string_view name, std::string_view documentation)
{
    Type type { .kind = Type::Kind::Text, .size = sizeof(T), .name = name, .documentation = documentation };
    // The described value is a T and not a std::string, so it can be reached only through these
    // two functions. This one returns nothing and so has no result to refuse a text with.
    type.access.from_text = [](void* into, std::string const& text) { *static_cast<T*>(into) = from_text(text); };
    type.access.to_text
        = [](void const* from, bool stored) -> std::string { return to_text(*static_cast<T const*>(from), stored); };
    return type;
}

template<typename T, auto function>
constexpr Type Type::read_by() const
{
    // The description it is called on stays as it was. In the copy the function replaces reading
    // by kind, and T must be the described type, since the target is cast to it.
    auto changed = *this;
    changed.read = [](ValueReader& reader, Json const& value, void* into) {
        return function(reader, value, *static_cast<T*>(into));
    };
    return changed;
}

template<typename T>
bool ValueReader::read(Json const& value, T& into)
{
    // Goes straight to read_by_kind, past the type's own read function. A function set with
    // read_by can therefore call this for the same T to read the usual way and then check or
    // adjust the result; through the other read it would call itself without end.
    return read_by_kind(type_of<T>(), value, &into);
}

}
