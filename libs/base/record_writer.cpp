#include "libs/base/json_text.h"
#include "libs/base/record.h"
#include "libs/base/text.h"

#include <bit>
#include <cstring>

#include <fmt/format.h>

namespace sorvek {

using Kind = Type::Kind;

namespace {

    // An integer of any width, by its low bytes.
    static_assert(std::endian::native == std::endian::little);

    template<typename Wide>
    Wide load_integer(std::size_t size, void const* from)
    {
        Wide wide = 0;
        std::memcpy(&wide, from, size);
        auto const unused_bits = 64 - 8 * size;
        return wide << unused_bits >> unused_bits; // gives a negative number its upper bits
    }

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
            if (m_form == Form::Pretty && !m_is_first)
                out.append(1, '\n').append(2 * m_depth, ' ');
            m_is_first = false;
            out += bracket;
        }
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
            if (logs())
                out += sorvek::quoted(m_is_secret && !text.empty() ? "[REDACTED]" : text);
            else
                detail::append_quoted(out, text);
        }
        void write_float(auto value)
        {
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
        std::string name;
        bool starts_word = true;
        for (char const c : stored) {
            if (c != '_')
                name += starts_word && c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
            starts_word = c == '_';
        }
        return name;
    }

    void Writer::write_fields(Type const& type, void const* record)
    {
        for (auto const& field : type.fields) {
            key(field.key, !logs());
            auto const was_secret = m_is_secret;
            m_is_secret |= logs() && field.is(Field::Secret);
            write(field.type(), field.member(const_cast<void*>(record))); // only tells where the member lies
            m_is_secret = was_secret;
        }
    }

    void Writer::write_record(Type const& type, std::string_view name, void const* record)
    {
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
        open('{');
        key(held->name);
        write(held->type(), payload);
        close('}');
    }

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

    void Writer::write(Type const& type, void const* value)
    {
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
    static constexpr Type type
        = text_type<std::filesystem::path, [](std::string const& text) { return std::filesystem::path(text); },
            [](std::filesystem::path const& path, bool) { return path.string(); }>();
    return type;
}

}

namespace sorvek::detail {

std::string write_text(Type const& type, void const* value, bool pretty)
{
    Writer writer(pretty ? Form::Pretty : Form::Compact);
    writer.write(type, value);
    return std::move(writer.out);
}

// By way of the text, so that there is one writer. Settings are stored once in a while.
Json write_stored(Type const& type, void const* value)
{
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

EnumName const* find_name(Type const& type, std::int64_t value)
{
    for (auto const& name : type.names)
        if (name.value == value && !name.is_alias)
            return &name;
    return nullptr;
}

}
