/*
 * Turns JSON trees into C++ values and C++ values into JSON or log text, driven by Type
 * descriptions rather than by code for each type. Reading goes through ValueReader::read, which
 * picks a type's own reader or read_by_kind; RecordReader handles the compound kinds and calls
 * back into ValueReader for their parts. The first refusal stores its error and place in the
 * ValueReader and travels up as false, so a refused target may be partly filled. Writing is one
 * recursive walk by Writer, whose Form chooses punctuation, float width and redaction. The
 * functions in detail are the entry points.
 */
#include "libs/base/record.h"
#include "libs/base/json_text.h"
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
        // Without with_value the result names the kind alone, which keeps the content of a refused
        // value out of the log.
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
        // Two names read better with "or"; a single name stands alone, and no names give an empty
        // text. The loop below finds the first name by its address, so names must hand out
        // references to its own elements, as a span does.
        if (names.size() == 2)
            return fmt::format("`{}` or `{}`", names[0].name, names[1].name);
        std::string list = names.size() > 1 ? "one of " : "";
        for (auto const& each : names)
            list += fmt::format("{}`{}`", &each == &names.front() ? "" : ", ", each.name);
        return list;
    }

    // A linear search where the first match wins. It doesn't look at is_alias, so an enum's
    // aliases are found when reading.
    template<typename Names>
    auto const* find_named(Names const& names, std::string_view name)
    {
        for (auto const& each : names)
            if (each.name == name)
                return &each;
        // The cast gives null the same pointer type as &each, because both returns must deduce the
        // same type.
        return static_cast<decltype(&names.front())>(nullptr);
    }

    // Searches depth first and gives the first part that was nested too deeply, or null. The
    // caller gets the part itself, so that the error can point to its place.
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
        // Shifting the unused upper bits out and back shows whether the low bytes alone can carry
        // the value. With size 1 the shift is 56: 200 comes back as -56 when signed and is
        // refused, but stays 200 when unsigned. The size must be 1 to 8, since a shift by 64 is
        // undefined.
        auto const unused_bits = 64 - 8 * size;
        auto const wide = static_cast<Wide>(value);
        // in_range catches what the cast would hide: -1 cast to an unsigned 64-bit number is its
        // maximum, and with size 8 the shift by 0 would let it pass.
        if (!std::in_range<Wide>(value) || wide << unused_bits >> unused_bits != wide)
            return false;
        std::memcpy(into, &wide, size);
        return true;
    }

    // The target's kind decides the signedness of the check, whatever the signedness of the number
    // that was read.
    bool store_integer(Type const& type, auto value, void* into)
    {
        return type.kind == Kind::Signed ? store<std::int64_t>(type.size, value, into)
                                         : store<std::uint64_t>(type.size, value, into);
    }

    template<typename Wide>
    Wide load_integer(std::size_t size, void const* from)
    {
        // Must start as zero, since memcpy fills just the low bytes. The byte 0xFF then gives 255
        // for an unsigned Wide, and -1 for a signed one, whose right shift copies the sign bit.
        Wide wide = 0;
        std::memcpy(&wide, from, size);
        auto const unused_bits = 64 - 8 * size;
        return wide << unused_bits >> unused_bits; // gives a negative number its upper bits
    }

}

// ---- Reading ----

struct RecordReader {
    // What errors call the record: "struct Segment", or "struct variant Response::Fed" for a variant's members.
    struct Owner {
        // Both pointers are set together or both stay null; name() follows union_type as soon as
        // variant is set.
        Type const* union_type = nullptr;
        Variant const* variant = nullptr;
        std::string name(Type const& record) const
        {
            return variant ? fmt::format("struct variant {}::{}", union_type->name, variant->name)
                           : fmt::format("struct {}", record.name);
        }
    };

    ValueReader& reader;

    // Steps by the size in the description, because the item's C++ type isn't known here. The
    // items must lie side by side.
    static void* at(void* first, Type const& item, std::size_t index)
    {
        return static_cast<char*>(first) + index * item.size;
    }

    // A field's own reader comes before the one of its type, which reader.read would look for
    // next.
    bool read_member(Field const& field, Json const& value, void* record)
    {
        auto* const member = field.member(record);
        return field.read ? field.read(reader, value, member) : reader.read(field.type(), value, member);
    }

    // Fills an existing record in place, from an object by key or from an array by position.
    // Members that the value doesn't mention keep what the record already holds, unless
    // compute_absent replaces it.
    bool read_record(Type const& type, Owner owner, Json const& value, void* record)
    {
        // Indexed without a bounds check, so a type may not have more than max_fields fields.
        std::bitset<Type::max_fields> seen;
        if (auto const* members = value.object()) {
            std::size_t next = 0; // Members mostly come in declared order.
            for (auto const& [key, member] : *members) {
                // An unknown key leaves next alone, so the guess for the following member still
                // holds.
                auto const index = find_field(type.fields, key, next);
                if (index == type.fields.size())
                    continue;
                // Checked before reading, so a repeated member can't overwrite the first one. The
                // key equals a declared one here, so quoting it in a message that is also logged
                // reveals nothing from the input.
                if (seen[index])
                    return refuse(member, fmt::format("duplicate field `{}`", key));
                if (!read_member(type.fields[index], member, record))
                    return false;
                seen[index] = true;
                next = index + 1;
            }
        } else if (auto const* items = value.array()) {
            for (std::size_t i = 0; i < items->size(); ++i) {
                // One item too many is noticed only after the declared fields were read from the
                // items before it.
                if (i == type.fields.size())
                    return refuse(
                        value, fmt::format("invalid length {}, expected fewer elements in array", items->size()));
                if (!read_member(type.fields[i], (*items)[i], record))
                    return false;
                seen[i] = true;
            }
            // Looks at the fields that got no item. With three fields and one item, KeepsRest
            // refuses only if the second or third is Required, while Fails refuses at once. If
            // nothing is refused, the loop at the end still computes absent values for them.
            for (std::size_t i = items->size(); i < type.fields.size(); ++i)
                if (type.short_array == Type::ShortArray::Fails || type.fields[i].is(Field::Required))
                    return refuse(value,
                        fmt::format("invalid length {}, expected {} with {} element{}", items->size(), owner.name(type),
                            type.fields.size(), type.fields.size() == 1 ? "" : "s"));
        } else {
            return reader.invalid_type(value, owner.name(type));
        }
        // Runs after both forms. An array has already been checked for required fields, so the
        // refusal below concerns objects.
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

    // Starts at next and wraps around: with four fields and next at 2 it tries 2, 3, 0, 1. Members
    // in declared order are thus found at the first comparison. The number of fields stands for
    // "not found".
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
        // Both point into the Json given to split, so they are valid only as long as that value. A
        // null value beside a set name means that the plain text form was used.
        std::string const* name;
        Json const* value;
    };
    Named split(Json const& value)
    {
        if (auto const* text = value.text())
            return { text, nullptr };
        auto const* members = value.object();
        // More than one member would leave open which key is the name, and an empty object has
        // none, so both are refused as a wrong value rather than a wrong type.
        if (members && members->size() == 1)
            return { &members->front().key, &members->front().value };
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
        // {"Name":null} counts as "Name"; any other payload is refused at its own place.
        if (payload && !payload->is_null())
            return reader.invalid_type(*payload, "unit");
        // Copies the low bytes of the 64-bit value, which relies on the little-endian order
        // asserted above.
        std::memcpy(into, &found->value, type.size);
        return true;
    }

    // Accepts "Name" or {"Name":payload} for a union without a tag. With a tag the name stands
    // among the members, and read_tagged takes over.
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
        // The plain text form names a variant that needs a payload. There is no payload to point
        // to, so the error lies at the name.
        if (!payload)
            return refuse(value,
                fmt::format("invalid type: unit variant, expected {} variant", has_fields ? "struct" : "newtype"));
        // The variant changes before its payload is read, so after a refusal it holds the new
        // alternative, not the former one. Fields that the payload leaves out keep what emplace
        // put there.
        auto* const held = variant->emplace(into);
        return has_fields ? read_record(variant->type(), { &type, variant }, *payload, held)
                          : reader.read(variant->type(), *payload, held);
    }

    // Looks up the tag first, wherever it stands in the object, because it decides how the other
    // members are read.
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
        // The whole object is read as the record, and the tag is passed over there as an unknown
        // key, unless a field has the same key. Any variant with a payload must therefore be a
        // record. One without a payload ignores the other members.
        return variant->payload == Variant::Payload::Nothing
            || read_record(variant->type(), { &type, variant }, value, held);
    }

    bool read_list(Type const& type, Json const& value, void* into)
    {
        auto const* items = value.array();
        if (!items)
            return reader.invalid_type(value, "a sequence");
        auto const& item_type = type.element();
        // Sized once before reading, so that first stays valid through the loop. After a refusal
        // the list keeps this new length, with the later items unread.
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
        // Clearing first drops entries from before. Unlike a record, a map doesn't refuse a key
        // that comes twice.
        type.access.clear(into);
        for (auto const& member : *members)
            if (!reader.read(value_type, member.value, type.access.insert(into, member.key)))
                return false;
        return true;
    }

    bool refuse(Json const& at, std::string message) { return reader.refuse(at, std::move(message)); }
};

// Every refusal of the reader ends here. It returns false so that callers can write "return
// fail(...)" and stop at once.
bool ValueReader::fail(Json const& at, std::string message, std::string log_message)
{
    // Replaces whatever reason was given: a part nested too deeply has no real kind, and "expected
    // a string" would mislead.
    if (at.kind() == Json::Kind::TooDeep)
        message = log_message = "recursion limit exceeded";
    error = { std::move(message), std::move(log_message) };
    place = at.place();
    return false;
}

// Both texts are the same, so a reason must not quote the input.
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

// The name that was found goes into the reply but not into the log. The expected names come from
// the description, aliases included, and may stand in both.
bool ValueReader::unknown_name(Json const& found, std::string_view name, Type const& type)
{
    auto const expected = type.kind == Kind::Enum ? list_names(type.names) : list_names(type.variants);
    return fail(found, fmt::format("unknown variant `{}`, expected {}", name, expected),
        fmt::format("unknown variant, expected {}", expected));
}

// A type's own reader that wants the usual rules for the same type must use read_by_kind or the
// typed read; coming back here with that type would call it again without end.
bool ValueReader::read(Type const& type, Json const& value, void* into)
{
    return type.read ? type.read(*this, value, into) : read_by_kind(type, value, into);
}

// A negative integer has the right type but the wrong range, hence invalid_value; a fraction or a
// text is an invalid type.
bool ValueReader::read_unsigned(Json const& value, std::uint64_t& into, std::string_view expected)
{
    if (auto const number = value.unsigned_integer()) {
        into = *number;
        return true;
    }
    return value.kind() == Json::Kind::Negative ? invalid_value(value, expected) : invalid_type(value, expected);
}

// Applies the built-in rules for the type's own level. Parts go through read() again, so their own
// readers still count.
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
        // Unsigned first, so that numbers above the signed 64-bit maximum are not lost; integer()
        // then serves the negative ones. 300 for a one-byte type named u8 fails in store and gives
        // "invalid value: integer `300`, expected u8".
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
            if (type.access.from_text)
                type.access.from_text(into, *text);
            else
                *static_cast<std::string*>(into) = *text;
            return true;
        }
        return invalid_type(value, "a string");
    case Kind::Any:
        // Other kinds meet a part that is too deep when they reach it and refuse it there. A Json
        // is taken over whole, so it must be searched first. The reason can stay empty because
        // fail() sets its own for such a part.
        if (auto const* part = find_too_deep(value))
            return refuse(*part, {});
        *static_cast<Json*>(into) = value;
        return true;
    case Kind::Optional:
        // Null is taken here before the element type sees it, so in an optional of an optional it
        // clears the outer one.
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
    std::unreachable();
}

// For a field's read_by. NaN is written as null, which the usual rules for a float would refuse on
// the way back.
bool read_float_or_nan(ValueReader& reader, Json const& value, float& into)
{
    if (!value.is_null())
        return reader.read(value, into);
    into = std::numeric_limits<float>::quiet_NaN();
    return true;
}

// ---- Writing ----

namespace {

    // Compact and Stored share their punctuation; Stored also widens floats and asks to_text for
    // the form to be stored. Log differs in names, brackets and redaction.
    enum class Form { Compact, Pretty, Stored, Log };

    // Writes a value as JSON, or as the text that logs show: the walk is the same, only the punctuation differs.
    class Writer {
    public:
        explicit Writer(Form form)
            : m_form(form)
        {
        }

        void write(Type const& type, void const* value);

        std::string out;

    private:
        bool logs() const { return m_form == Form::Log; }

        // One container: brackets, and between them entries that each begin with entry().
        void open(char bracket)
        {
            out += bracket;
            ++m_depth;
            // One flag serves all levels, since opening sets it and closing clears it. For [[],1]
            // the inner close leaves it false, so the entry for 1 gets its comma.
            m_is_first = true;
        }
        void entry()
        {
            if (!m_is_first)
                out += logs() ? ", " : ",";
            m_is_first = false;
            if (m_form == Form::Pretty)
                out.append(1, '\n').append(2 * m_depth, ' ');
        }
        void close(char bracket)
        {
            --m_depth;
            // An empty container has had no entry, so it stays on one line as [] or {}. The depth
            // is already lowered, which puts the bracket level with the line that opened it.
            if (m_form == Form::Pretty && !m_is_first)
                out.append(1, '\n').append(2 * m_depth, ' ');
            // The container just closed was itself part of the outer one. Without this, an empty
            // inner container would swallow the next comma.
            m_is_first = false;
            out += bracket;
        }
        // Calls entry() itself, so callers must not do so before a key.
        void key(std::string_view name, bool quoted = true)
        {
            entry();
            if (quoted)
                detail::append_quoted(out, name);
            else
                out += name;
            out += logs() || m_form == Form::Pretty ? ": " : ":";
        }

        void write_text(std::string_view text)
        {
            // An empty secret stays "", so a log still tells whether something was set.
            if (logs())
                out += sorvek::quoted(m_is_secret && !text.empty() ? "[REDACTED]" : text);
            else
                detail::append_quoted(out, text);
        }
        void write_float(auto value)
        {
            // JSON has no word for NaN or infinity, but a log can show them.
            if (logs() && !std::isfinite(value))
                out += fmt::format("{}", value);
            else if (m_form == Form::Stored)
                detail::append_float(out, static_cast<double>(value));
            else
                detail::append_float(out, value);
        }
        void write_fields(Type const& type, void const* record);
        void write_record(Type const& type, std::string_view name, void const* record);
        void write_enum(Type const& type, void const* value);
        void write_union(Type const& type, void const* value);
        void write_tree(Json const& value);

        Form m_form;
        std::size_t m_depth = 0;
        bool m_is_first = true;
        bool m_is_secret = false; // inside a secret member, for a log
    };

    // "push_to_talk" is PushToTalk.
    std::string log_name(std::string_view stored)
    {
        // Just the ASCII letters a to z are raised at the start of a word; digits and other bytes
        // pass unchanged, so "utf_8" gives Utf8.
        std::string name;
        bool starts_word = true;
        for (char const c : stored) {
            if (c != '_')
                name += starts_word && c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
            starts_word = c == '_';
        }
        return name;
    }

    // Writes members without brackets, so that a record can put its own around them and a tagged
    // union can place its tag before them.
    void Writer::write_fields(Type const& type, void const* record)
    {
        for (auto const& field : type.fields) {
            key(field.key, !logs());
            auto const was_secret = m_is_secret;
            // Adds to the flag rather than setting it: a plain field inside a secret record stays
            // secret. Restoring it afterwards keeps the next sibling readable.
            m_is_secret |= logs() && field.is(Field::Secret);
            write(field.type(), field.member(const_cast<void*>(record))); // only tells where the member lies
            m_is_secret = was_secret;
        }
    }

    void Writer::write_record(Type const& type, std::string_view name, void const* record)
    {
        // Logs don't go through open() and close(), so the flag for the first entry is set and
        // cleared by hand. The depth matters to Pretty alone and can be left out.
        if (logs()) {
            out.append(name).append(" { ");
            m_is_first = true;
            write_fields(type, record);
            out += " }";
            m_is_first = false;
            return;
        }
        open('{');
        write_fields(type, record);
        close('}');
    }

    void Writer::write_enum(Type const& type, void const* value)
    {
        auto const* name = detail::find_name(type, load_integer<std::int64_t>(type.size, value));
        if (!logs())
            detail::append_quoted(out, name ? name->name : "");
        else if (name)
            out += name->log_name.empty() ? log_name(name->name) : name->log_name;
    }

    void Writer::write_union(Type const& type, void const* value)
    {
        Variant const* held = nullptr;
        void const* payload = nullptr;
        // get() must give a non-null pointer for the held alternative even if it has no payload,
        // or the variant would not be recognised.
        for (auto const& variant : type.variants)
            if ((payload = variant.get(value))) {
                held = &variant;
                break;
            }
        if (!held) { // only after an exception while the variant was set
            out += "null";
            return;
        }
        if (logs()) {
            auto const name = log_name(held->name);
            // In a log the three payloads look like Name { a: 1 }, Name(1) and Name. A tag isn't
            // shown, as the name already says it.
            if (held->payload == Variant::Payload::Fields)
                return write_record(held->type(), name, payload);
            out += name;
            if (held->payload == Variant::Payload::Value) {
                out += '(';
                write(held->type(), payload);
                out += ')';
            }
            return;
        }
        // Mirrors read_tagged: the tag comes first, then the fields at the same level, as in
        // {"tag":"Name","a":1}.
        if (!type.tag.empty()) {
            open('{');
            key(type.tag);
            detail::append_quoted(out, held->name);
            if (held->payload != Variant::Payload::Nothing)
                write_fields(held->type(), payload);
            return close('}');
        }
        if (held->payload == Variant::Payload::Nothing)
            return detail::append_quoted(out, held->name);
        // Fields and Value need no distinction here: the record of a Fields variant writes its own
        // object as the payload.
        open('{');
        key(held->name);
        write(held->type(), payload);
        close('}');
    }

    // Keys are quoted even in a log, unlike the field names of a record, because they are data and
    // may hold any text.
    void Writer::write_tree(Json const& value)
    {
        switch (value.kind()) {
        case Json::Kind::Null:
        case Json::Kind::TooDeep:
            out += "null";
            return;
        case Json::Kind::Boolean:
            out += *value.boolean() ? "true" : "false";
            return;
        case Json::Kind::Unsigned:
            out += fmt::format_int(*value.unsigned_integer()).str();
            return;
        case Json::Kind::Negative:
            out += fmt::format_int(*value.integer()).str();
            return;
        case Json::Kind::Float:
            return write_float(*value.number());
        case Json::Kind::Text:
            return write_text(*value.text());
        case Json::Kind::Array:
            open('[');
            for (auto const& item : *value.array()) {
                entry();
                write_tree(item);
            }
            return close(']');
        case Json::Kind::Object:
            open('{');
            for (auto const& member : *value.object()) {
                key(member.key);
                write_tree(member.value);
            }
            return close('}');
        }
    }

    // The counterpart of read_by_kind. The value must really be of the described C++ type, as the
    // casts below rely on it.
    void Writer::write(Type const& type, void const* value)
    {
        // Hides numbers and whole Json trees inside a secret member; write_text hides the texts.
        // Containers are still walked, so a secret list of two numbers logs as two redacted
        // entries, and its length shows.
        auto const is_number = type.kind == Kind::Signed || type.kind == Kind::Unsigned || type.kind == Kind::Float;
        if (m_is_secret && (is_number || type.kind == Kind::Any)) {
            out += "[REDACTED]";
            return;
        }
        switch (type.kind) {
        case Kind::Nothing:
            out += logs() ? "()" : "null";
            return;
        case Kind::Boolean:
            out += *static_cast<bool const*>(value) ? "true" : "false";
            return;
        case Kind::Signed:
            out += fmt::format_int(load_integer<std::int64_t>(type.size, value)).str();
            return;
        case Kind::Unsigned:
            out += fmt::format_int(load_integer<std::uint64_t>(type.size, value)).str();
            return;
        case Kind::Float:
            // Passes the value in its own width, so that write_float can tell single from double
            // precision.
            return type.size == sizeof(float) ? write_float(*static_cast<float const*>(value))
                                              : write_float(*static_cast<double const*>(value));
        case Kind::Text:
            if (type.access.to_text)
                return write_text(type.access.to_text(value, m_form == Form::Stored));
            return write_text(*static_cast<std::string const*>(value));
        case Kind::Any:
            return write_tree(*static_cast<Json const*>(value));
        case Kind::Optional: {
            auto const* held = type.access.value(value);
            if (!held) {
                out += logs() ? "None" : "null";
                return;
            }
            // JSON doesn't mark a held optional, it shows the bare value. A log wraps it, which
            // also tells nested optionals apart.
            if (!logs())
                return write(type.element(), held);
            out += "Some(";
            write(type.element(), held);
            out += ')';
            return;
        }
        case Kind::List: {
            auto const& item_type = type.element();
            auto const items = type.access.items(value);
            open('[');
            for (std::size_t i = 0; i < items.count; ++i) {
                entry();
                write(item_type, static_cast<char const*>(items.first) + i * item_type.size);
            }
            return close(']');
        }
        case Kind::Map: {
            // visit takes a plain function pointer, for which a lambda may not capture anything.
            // The writer and the value type travel through the void pointer instead, and the
            // context lives on the stack until visit returns.
            struct Context {
                Writer& writer;
                Type const& value_type;
            } context { *this, type.element() };
            open('{');
            type.access.visit(value, &context, [](void* into, std::string_view name, void const* entry_value) {
                auto& [writer, value_type] = *static_cast<Context*>(into);
                writer.key(name);
                writer.write(value_type, entry_value);
            });
            return close('}');
        }
        case Kind::Record:
            return write_record(type, type.name, value);
        case Kind::Enum:
            return write_enum(type, value);
        case Kind::Union:
            return write_union(type, value);
        }
    }

}

template<>
Type const& type_of<std::filesystem::path>()
{
    // The second function ignores its flag, so a path is stored in the same form in which it is
    // logged or sent.
    static constexpr Type type
        = text_type<std::filesystem::path, [](std::string const& text) { return std::filesystem::path(text); },
            [](std::filesystem::path const& path, bool) { return path.string(); }>();
    return type;
}

}

namespace sorvek::detail {

// Gives nothing on success. A tree has no text at hand to count lines in, so the error comes
// without a position.
std::optional<ReadError> read_tree(Type const& type, Json const& value, void* into)
{
    ValueReader reader;
    if (reader.read(type, value, into))
        return {};
    return std::move(reader.error);
}

std::optional<ReadError> read_text(Type const& type, std::string_view text, void* into)
{
    Json tree;
    if (auto const error = parse_tree(text, tree)) {
        auto const message = error->message + position_text(text, error->place);
        return ReadError { message, message };
    }
    // A tree with a part that is too deep falls through to the reader, which refuses it and
    // supplies the place for the error.
    if (type.kind == Kind::Any && !find_too_deep(tree)) {
        *static_cast<Json*>(into) = std::move(tree); // Reading it would copy it.
        return {};
    }
    ValueReader reader;
    if (reader.read(type, tree, into))
        return {};
    // The place is looked up in the original text, so both messages get the same position.
    auto const position = position_text(text, reader.place);
    return ReadError { reader.error.message + position, reader.error.log_message + position };
}

std::string write_text(Type const& type, void const* value, bool pretty)
{
    Writer writer(pretty ? Form::Pretty : Form::Compact);
    writer.write(type, value);
    return std::move(writer.out);
}

// By way of the text, so that there is one writer. Settings are stored once in a while.
Json write_stored(Type const& type, void const* value)
{
    // The Stored form has to be chosen here, as a tree no longer knows which texts or floats came
    // from where.
    Writer writer(Form::Stored);
    writer.write(type, value);
    Json tree;
    parse_tree(writer.out, tree);
    tree.sort_keys();
    return tree;
}

std::string write_log(Type const& type, void const* value)
{
    Writer writer(Form::Log);
    writer.write(type, value);
    return std::move(writer.out);
}

// Used for writing. Aliases are skipped, so a value read under an alias is written back under its
// main name.
EnumName const* find_name(Type const& type, std::int64_t value)
{
    for (auto const& name : type.names)
        if (name.value == value && !name.is_alias)
            return &name;
    return nullptr;
}

// Aliases count here, unlike in the search by value. Null means that no such name exists.
EnumName const* find_name(Type const& type, std::string_view name) { return find_named(type.names, name); }

}
