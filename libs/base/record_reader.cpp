/*
 * Fills C++ values from a Json tree as their Type descriptions direct. read_text parses its text
 * into a tree, while read_tree is given one; both then call ValueReader::read, which prefers a
 * type's own read function to read_by_kind. Simple kinds are stored there, and lists, maps,
 * records, enums and unions go to RecordReader, which calls back into the same ValueReader for
 * their parts. A refusal fills error and place and returns false, which the callers here pass
 * straight up, so a value can be left half filled.
 */
#include "libs/base/json_text.h"
#include "libs/base/record.h"
#include "libs/base/text.h"

#include <bit>
#include <bitset>
#include <cstring>
#include <limits>

#include <fmt/format.h>

namespace sorvek {

using Kind = Type::Kind;

namespace {

    // "integer `5`" for a reply, "integer" for a log.
    std::string describe(Json const& found, bool with_value)
    {
        auto const valued = [&](std::string_view kind, auto const& value) {
            return with_value ? fmt::format("{} `{}`", kind, value) : std::string(kind);
        };
        switch (found.kind()) {
        case Json::Kind::Null:
            return "null";
        case Json::Kind::Boolean:
            return valued("boolean", *found.boolean());
        case Json::Kind::Unsigned:
            return valued("integer", *found.unsigned_integer());
        case Json::Kind::Negative:
            return valued("integer", *found.integer());
        case Json::Kind::Float: {
            std::string digits;
            detail::append_float(digits, *found.number());
            return valued("floating point", digits);
        }
        case Json::Kind::Text:
            return with_value ? "string " + sorvek::quoted(*found.text()) : "string";
        case Json::Kind::Array:
            return "sequence";
        case Json::Kind::Object:
        case Json::Kind::TooDeep:
            break;
        }
        return "map";
    }

    // "`a`", "`a` or `b`", "one of `a`, `b`, `c`"
    template<typename Names>
    std::string list_names(Names const& names)
    {
        if (names.size() == 2)
            return fmt::format("`{}` or `{}`", names[0].name, names[1].name);
        std::string list = names.size() > 1 ? "one of " : "";
        for (auto const& each : names)
            list += fmt::format("{}`{}`", &each == &names.front() ? "" : ", ", each.name);
        return list;
    }

    template<typename Names>
    auto const* find_named(Names const& names, std::string_view name)
    {
        for (auto const& each : names)
            if (each.name == name)
                return &each;
        // The deduced return type needs the same pointer type from both returns, which a bare
        // nullptr wouldn't give. front() isn't evaluated inside decltype, so an empty list does no
        // harm.
        return static_cast<decltype(&names.front())>(nullptr);
    }

    // Searches depth first, in document order, and returns null if no part is TooDeep. Reading
    // into a Json needs this because it takes the tree whole instead of visiting each part.
    Json const* find_too_deep(Json const& value)
    {
        if (value.kind() == Json::Kind::TooDeep)
            return &value;
        if (auto const* items = value.array())
            for (auto const& item : *items)
                if (auto const* found = find_too_deep(item))
                    return found;
        if (auto const* members = value.object())
            for (auto const& member : *members)
                if (auto const* found = find_too_deep(member.value))
                    return found;
        return nullptr;
    }

    // Integers of every width, by their low bytes.
    static_assert(std::endian::native == std::endian::little);

    // False if the value doesn't fit the width.
    template<typename Wide>
    bool store(std::size_t size, auto value, void* into)
    {
        // For u8, size 1 leaves 56 unused bits: 300 shifted up and down by 56 comes back as 44, so
        // it doesn't fit. Signed values come back with their sign, so for i8 -1 stays -1 while 200
        // turns into -56.
        auto const unused_bits = 64 - 8 * size;
        auto const wide = static_cast<Wide>(value);
        // in_range catches what the cast would hide: -1 for an unsigned target, or 2^63 for i64,
        // where no bits are unused and the shifts change nothing.
        if (!std::in_range<Wide>(value) || wide << unused_bits >> unused_bits != wide)
            return false;
        std::memcpy(into, &wide, size);
        return true;
    }

    bool store_integer(Type const& type, auto value, void* into)
    {
        return type.kind == Kind::Signed ? store<std::int64_t>(type.size, value, into)
                                         : store<std::uint64_t>(type.size, value, into);
    }

}

// Reads the kinds that are made of parts or chosen by name. Its only state is the reader, where
// the errors end up, so read_by_kind can make a new one on each call.
struct RecordReader {
    // What errors call the record: "struct Segment", or "struct variant Response::Fed" for a variant's members.
    struct Owner {
        Type const* union_type = nullptr;
        Variant const* variant = nullptr;
        std::string name(Type const& record) const
        {
            return variant ? fmt::format("struct variant {}::{}", union_type->name, variant->name)
                           : fmt::format("struct {}", record.name);
        }
    };

    ValueReader& reader;

    // Steps by bytes, since the item's C++ type isn't known here. The size in the description must
    // be the real sizeof, or items after the first would be written to wrong places.
    static void* at(void* first, Type const& item, std::size_t index)
    {
        return static_cast<char*>(first) + index * item.size;
    }

    bool read_member(Field const& field, Json const& value, void* record)
    {
        auto* const member = field.member(record);
        // A field's own read function takes the place of both its type's read function and reading
        // by kind.
        return field.read ? field.read(reader, value, member) : reader.read(field.type(), value, member);
    }

    // Takes an object by key or an array by position. The record must already hold its defaults,
    // because an absent field without compute_absent is left untouched.
    bool read_record(Type const& type, Owner owner, Json const& value, void* record)
    {
        // One bit per field, to refuse repeats and to find what is absent. The index isn't checked
        // on access, so a type may have at most max_fields fields.
        std::bitset<Type::max_fields> seen;
        if (auto const* members = value.object()) {
            std::size_t next = 0; // Members mostly come in declared order.
            for (auto const& [key, member] : *members) {
                auto const index = find_field(type.fields, key, next);
                // A key that no field has is passed over, even when repeated, and leaves next
                // alone. The tag of a tagged union comes by here.
                if (index == type.fields.size())
                    continue;
                if (seen[index])
                    return refuse(member, fmt::format("duplicate field `{}`", key));
                if (!read_member(type.fields[index], member, record))
                    return false;
                seen[index] = true;
                next = index + 1;
            }
        } else if (auto const* items = value.array()) {
            for (std::size_t i = 0; i < items->size(); ++i) {
                if (i == type.fields.size())
                    return refuse(
                        value, fmt::format("invalid length {}, expected fewer elements in array", items->size()));
                if (!read_member(type.fields[i], (*items)[i], record))
                    return false;
                seen[i] = true;
            }
            // Given two items for three fields, a type whose short arrays fail is refused with
            // "invalid length 2, expected struct Segment with 3 elements". Otherwise only a
            // Required field among the missing ones refuses, and the rest go to the loop at the
            // end.
            for (std::size_t i = items->size(); i < type.fields.size(); ++i)
                if (type.short_array == Type::ShortArray::Fails || type.fields[i].is(Field::Required))
                    return refuse(value,
                        fmt::format("invalid length {}, expected {} with {} element{}", items->size(), owner.name(type),
                            type.fields.size(), type.fields.size() == 1 ? "" : "s"));
        } else {
            return reader.invalid_type(value, owner.name(type));
        }
        for (std::size_t i = 0; i < type.fields.size(); ++i) {
            auto const& field = type.fields[i];
            if (seen[i])
                continue;
            if (field.is(Field::Required))
                return refuse(value, fmt::format("missing field `{}`", field.key));
            if (field.compute_absent)
                field.compute_absent(field.member(record));
        }
        return true;
    }

    // Starts behind the last match and wraps round. For fields a, b, c and keys in that order,
    // each takes one comparison; after c, next is 3 and a late a is found by the second loop. The
    // number of fields means no match.
    static std::size_t find_field(std::span<Field const> fields, std::string_view key, std::size_t next)
    {
        for (auto i = next; i < fields.size(); ++i)
            if (fields[i].key == key)
                return i;
        for (std::size_t i = 0; i < next; ++i)
            if (fields[i].key == key)
                return i;
        return fields.size();
    }

    // The name and the value behind it, of "Name" or {"Name":value}. Without a name the value was refused.
    struct Named {
        // Both point into the tree and last only as long as it does. The value is null for a bare
        // "Name", but points at a null Json for {"Name":null}.
        std::string const* name;
        Json const* value;
    };
    Named split(Json const& value)
    {
        if (auto const* text = value.text())
            return { text, nullptr };
        auto const* members = value.object();
        if (members && members->size() == 1)
            return { &members->front().key, &members->front().value };
        // An object with no member or several is of the right type but can't name one choice,
        // hence invalid_value here and invalid_type below.
        if (members)
            reader.invalid_value(value, "map with a single key");
        else
            reader.invalid_type(value, "string or map");
        return {};
    }

    bool read_enum(Type const& type, Json const& value, void* into)
    {
        auto const [name, payload] = split(value);
        if (!name)
            return false;
        auto const* found = find_named(type.names, *name);
        if (!found)
            return reader.unknown_name(value, *name, type);
        if (payload && !payload->is_null())
            return reader.invalid_type(*payload, "unit");
        // Copies the low bytes of the listed number, which come first on a little endian machine,
        // so enums of different widths work alike.
        std::memcpy(into, &found->value, type.size);
        return true;
    }

    bool read_union(Type const& type, Json const& value, void* into)
    {
        if (!type.tag.empty())
            return read_tagged(type, value, into);
        auto const [name, payload] = split(value);
        if (!name)
            return false;
        auto const* variant = find_named(type.variants, *name);
        if (!variant)
            return reader.unknown_name(value, *name, type);
        if (variant->payload == Variant::Payload::Nothing) {
            if (payload && !payload->is_null())
                return reader.invalid_type(*payload, "unit");
            variant->emplace(into);
            return true;
        }
        auto const has_fields = variant->payload == Variant::Payload::Fields;
        // Only the bare "Name" is caught here. {"Name":null} goes on to the payload's type, which
        // may accept null, as an optional does.
        if (!payload)
            return refuse(value,
                fmt::format("invalid type: unit variant, expected {} variant", has_fields ? "struct" : "newtype"));
        // This replaces what the union held before the payload is read, so a failed read leaves
        // the new alternative in place.
        auto* const held = variant->emplace(into);
        return has_fields ? read_record(variant->type(), { &type, variant }, *payload, held)
                          : reader.read(variant->type(), *payload, held);
    }

    // The members lie in the same object as the tag, so read_record gets the whole value and skips
    // the tag like any key without a field. Every payload but Nothing is read as a record here, so
    // its type must have fields.
    bool read_tagged(Type const& type, Json const& value, void* into)
    {
        if (!value.object())
            return reader.invalid_type(value, fmt::format("internally tagged enum {}", type.name));
        auto const* tag = value.find(type.tag);
        if (!tag)
            return refuse(value, fmt::format("missing field `{}`", type.tag));
        if (!tag->text())
            return reader.invalid_type(*tag, "variant identifier");
        auto const* variant = find_named(type.variants, *tag->text());
        if (!variant)
            return reader.unknown_name(*tag, *tag->text(), type);
        auto* const held = variant->emplace(into);
        return variant->payload == Variant::Payload::Nothing
            || read_record(variant->type(), { &type, variant }, value, held);
    }

    bool read_list(Type const& type, Json const& value, void* into)
    {
        auto const* items = value.array();
        if (!items)
            return reader.invalid_type(value, "a sequence");
        auto const& item_type = type.element();
        // Resized once before any item is read, because growing later could move the items and
        // leave this pointer dangling. For an empty array it is never used.
        auto* const first = type.access.resize(into, items->size());
        for (std::size_t i = 0; i < items->size(); ++i)
            if (!reader.read(item_type, (*items)[i], at(first, item_type, i)))
                return false;
        return true;
    }

    bool read_map(Type const& type, Json const& value, void* into)
    {
        auto const* members = value.object();
        if (!members)
            return reader.invalid_type(value, "a map");
        auto const& value_type = type.element();
        type.access.clear(into);
        // Unlike in a record, a repeated key is no error: insert resets the value and the later
        // member fills it again.
        for (auto const& member : *members)
            if (!reader.read(value_type, member.value, type.access.insert(into, member.key)))
                return false;
        return true;
    }

    bool refuse(Json const& at, std::string message) { return reader.refuse(at, std::move(message)); }
};

// Returns false so that callers can refuse and leave in one statement. A part that is TooDeep gets
// the same message whatever was expected there.
bool ValueReader::fail(Json const& at, std::string message, std::string log_message)
{
    if (at.kind() == Json::Kind::TooDeep)
        message = log_message = "recursion limit exceeded";
    error = { std::move(message), std::move(log_message) };
    place = at.place();
    return false;
}

// Reply and log get the same text. Messages that quote the found value go through the methods
// below, which leave it out of the log.
bool ValueReader::refuse(Json const& found, std::string reason) { return fail(found, reason, reason); }

bool ValueReader::invalid_type(Json const& found, std::string_view expected)
{
    return fail(found, fmt::format("invalid type: {}, expected {}", describe(found, true), expected),
        fmt::format("invalid type: {}, expected {}", describe(found, false), expected));
}

bool ValueReader::invalid_value(Json const& found, std::string_view expected)
{
    return fail(found, fmt::format("invalid value: {}, expected {}", describe(found, true), expected),
        fmt::format("invalid value: {}, expected {}", describe(found, false), expected));
}

bool ValueReader::unknown_name(Json const& found, std::string_view name, Type const& type)
{
    auto const expected = type.kind == Kind::Enum ? list_names(type.names) : list_names(type.variants);
    return fail(found, fmt::format("unknown variant `{}`, expected {}", name, expected),
        fmt::format("unknown variant, expected {}", expected));
}

bool ValueReader::read(Type const& type, Json const& value, void* into)
{
    return type.read ? type.read(*this, value, into) : read_by_kind(type, value, into);
}

bool ValueReader::read_unsigned(Json const& value, std::uint64_t& into, std::string_view expected)
{
    if (auto const number = value.unsigned_integer()) {
        into = *number;
        return true;
    }
    // A negative integer has the right type but lies out of range, so it is reported as a value.
    // The target stays untouched.
    return value.kind() == Json::Kind::Negative ? invalid_value(value, expected) : invalid_type(value, expected);
}

bool ValueReader::read_by_kind(Type const& type, Json const& value, void* into)
{
    RecordReader records { *this };
    switch (type.kind) {
    case Kind::Nothing:
        return value.is_null() || invalid_type(value, "unit");
    case Kind::Boolean:
        if (auto const boolean = value.boolean()) {
            *static_cast<bool*>(into) = *boolean;
            return true;
        }
        return invalid_type(value, "a boolean");
    case Kind::Signed:
    case Kind::Unsigned:
        // A number that doesn't fit is an invalid value: 300 for u8 gives "invalid value: integer
        // `300`, expected u8". invalid_type is left for values that yield no integer at all.
        if (auto const number = value.unsigned_integer())
            return store_integer(type, *number, into) || invalid_value(value, type.name);
        if (auto const number = value.integer())
            return store_integer(type, *number, into) || invalid_value(value, type.name);
        return invalid_type(value, type.name);
    case Kind::Float:
        if (auto const number = value.number()) {
            if (type.size == sizeof(float))
                *static_cast<float*>(into) = static_cast<float>(*number);
            else
                *static_cast<double*>(into) = *number;
            return true;
        }
        return invalid_type(value, type.name);
    case Kind::Text:
        if (auto const* text = value.text()) {
            // A type made by text_type stores its own T, so treating the target as a std::string
            // would corrupt it.
            if (type.access.from_text)
                type.access.from_text(into, *text);
            else
                *static_cast<std::string*>(into) = *text;
            return true;
        }
        return invalid_type(value, "a string");
    case Kind::Any:
        // The tree is copied whole, so it is searched for TooDeep parts first. The empty reason
        // never shows, as fail() puts its own message in its place.
        if (auto const* part = find_too_deep(value))
            return refuse(*part, {});
        *static_cast<Json*>(into) = value;
        return true;
    case Kind::Optional:
        if (value.is_null()) {
            type.access.clear(into);
            return true;
        }
        return read(type.element(), value, type.access.engage(into));
    case Kind::List:
        return records.read_list(type, value, into);
    case Kind::Map:
        return records.read_map(type, value, into);
    case Kind::Record:
        return records.read_record(type, {}, value, into);
    case Kind::Enum:
        return records.read_enum(type, value, into);
    case Kind::Union:
        return records.read_union(type, value, into);
    }
    // Each case returns, so a new Kind needs a case of its own: running into this line is
    // undefined behavior.
    std::unreachable();
}

bool read_float_or_nan(ValueReader& reader, Json const& value, float& into)
{
    // JSON has no NaN, so null stands for it. Other values take the usual path for float, with its
    // errors.
    if (!value.is_null())
        return reader.read(value, into);
    into = std::numeric_limits<float>::quiet_NaN();
    return true;
}

}

namespace sorvek::detail {

std::optional<ReadError> read_tree(Type const& type, Json const& value, void* into)
{
    ValueReader reader;
    if (reader.read(type, value, into))
        return {};
    // The place is dropped, because without the source text it can't be turned into a position.
    return std::move(reader.error);
}

std::optional<ReadError> read_text(Type const& type, std::string_view text, void* into)
{
    Json tree;
    if (auto const error = parse_tree(text, tree)) {
        auto const message = error->message + position_text(text, error->place);
        return ReadError { message, message };
    }
    // A tree with a TooDeep part goes on to the reader, so that it is refused with a position.
    if (type.kind == Kind::Any && !find_too_deep(tree)) {
        *static_cast<Json*>(into) = std::move(tree); // Reading it would copy it.
        return {};
    }
    ValueReader reader;
    if (reader.read(type, tree, into))
        return {};
    auto const position = position_text(text, reader.place);
    return ReadError { reader.error.message + position, reader.error.log_message + position };
}

// The match is exact. Null means that no entry has this name, which enum_value turns into an empty
// optional.
EnumName const* find_name(Type const& type, std::string_view name) { return find_named(type.names, name); }

}
