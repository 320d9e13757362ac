// Prints frontend/src/bindings.ts: what the pages know of the program's commands, events and records.
#include "src/commands/command_table.h"
#include "src/commands/event_table.h"

#include <algorithm>
#include <cstdio>
#include <fmt/format.h>
#include <map>

using namespace sorvek;

namespace {

constexpr std::size_t line_length = 120;

std::string documentation(std::string_view text, std::string const& indent)
{
    if (text.empty())
        return {};
    if (text.find('\n') == text.npos)
        return fmt::format("{}/** {} */\n", indent, text);
    auto comment = indent + "/**\n";
    for (std::size_t begin = 0; begin <= text.size();) {
        auto const end = std::min(text.find('\n', begin), text.size());
        auto const line = text.substr(begin, end - begin);
        comment += fmt::format("{} *{}{}\n", indent, line.empty() ? "" : " ", line);
        begin = end + 1;
    }
    return comment + indent + " */\n";
}

class Bindings {
public:
    std::string text()
    {
        std::string commands;
        for (auto const& command : command_table())
            commands += function(command);
        std::string events;
        for (auto const& event : event_table()) {
            std::string name { event.name.substr(event.name.rfind('/') + 1) };
            std::ranges::replace(name, '-', '_');
            events += fmt::format(
                "  {}: typedEvent<{}>(\"{}\"),\n", camel_case(name), type_text(event.payload()), event.name);
        }
        auto text = fmt::format(
            "// Written by gen_bindings from the program's descriptions of its commands, events and records.\n"
            "import {{ invoke, nothing, result, typedEvent }} from \"./bridge\";\n\n"
            "export const commands = {{\n{}}};\n\nexport const events = {{\n{}}};\n",
            commands, events);
        // Describing one type can meet others.
        std::map<std::string_view, std::string> types;
        while (types.size() < m_named.size())
            for (auto const& [name, type] : std::map { m_named })
                if (!types.contains(name))
                    types[name] = documentation(type->documentation, "") + declaration(*type);
        for (auto const& [name, declared] : types)
            text += '\n' + declared;
        return text;
    }

private:
    std::string function(Command const& command)
    {
        std::string parameters;
        std::string keys;
        for (auto const& argument : command.arguments()) {
            auto const* const comma = keys.empty() ? "" : ", ";
            parameters += fmt::format("{}{}: {}", comma, argument.key(), type_text(argument.type()));
            keys += comma + argument.key();
        }
        constexpr std::string_view callers[] = { "nothing", "invoke", "result" }; // by Command::ResultForm
        auto call = std::string { callers[static_cast<int>(command.result_form)] };
        if (command.result_form != Command::ResultForm::Nothing)
            call += fmt::format("<{}>", type_text(command.result()));
        call += fmt::format("(\"{}\"{}),\n", command.name, keys.empty() ? "" : fmt::format(", {{ {} }}", keys));
        auto const head = fmt::format("  {}: ({}) =>", camel_case(command.name), parameters);
        auto const fits = head.size() + call.size() <= line_length; // with a blank for the line end
        return documentation(command.documentation, "  ") + head + (fits ? " " : "\n    ") + call;
    }

    // A type where it is used. Those with a name are declared once, further down.
    std::string type_text(Type const& type)
    {
        using Kind = Type::Kind;
        switch (type.kind) {
        case Kind::Nothing:
            return "null";
        case Kind::Boolean:
            return "boolean";
        case Kind::Signed:
        case Kind::Unsigned:
        case Kind::Float:
            return "number";
        case Kind::Text:
            return "string";
        case Kind::Any:
            return "unknown";
        case Kind::Optional:
            return type_text(type.element()) + " | null";
        case Kind::List: {
            auto const item = type_text(type.element());
            return item.find(' ') == item.npos ? item + "[]" : fmt::format("({})[]", item);
        }
        case Kind::Map:
            if (type.name.empty())
                return fmt::format("Record<string, {}>", type_text(type.element()));
            break;
        case Kind::Record:
        case Kind::Enum:
        case Kind::Union:
            break;
        }
        m_named.emplace(type.name, &type);
        return std::string { type.name };
    }

    std::string declaration(Type const& type)
    {
        auto const head = fmt::format("export type {} =", type.name);
        switch (type.kind) {
        case Type::Kind::Record:
            return head + " {\n" + members(type, "  ") + "};\n";
        case Type::Kind::Enum: {
            std::vector<Choice> choices;
            for (auto const& name : type.names)
                if (!name.is_alias)
                    choices.push_back({ name.documentation, fmt::format("\"{}\"", name.name) });
            return head + one_of(choices, head.size());
        }
        case Type::Kind::Union: {
            std::vector<Choice> choices;
            for (auto const& variant : type.variants)
                choices.push_back({ variant.documentation, variant_text(type, variant) });
            return head + one_of(choices, head.size());
        }
        default:
            return fmt::format("{} Record<string, {}>;\n", head, type_text(type.element()));
        }
    }

    struct Choice {
        std::string_view documentation;
        std::string text;
    };
    static std::string one_of(std::vector<Choice> const& choices, std::size_t used)
    {
        std::string line;
        std::string lines = "\n";
        bool documented = false;
        for (auto const& choice : choices) {
            line += (line.empty() ? " " : " | ") + choice.text;
            lines += documentation(choice.documentation, "  ") + "  | " + choice.text + '\n';
            documented |= !choice.documentation.empty();
        }
        lines.back() = ';';
        return documented || used + line.size() >= line_length ? lines + '\n' : line + ";\n";
    }

    std::string variant_text(Type const& type, Variant const& variant)
    {
        using enum Variant::Payload;
        if (!type.tag.empty()) {
            auto const fields = variant.payload == Fields ? inline_members(variant.type()) : "";
            return fmt::format("{{ {}: \"{}\"{} }}", type.tag, variant.name, fields.empty() ? "" : "; " + fields);
        }
        if (variant.payload == Nothing)
            return fmt::format("\"{}\"", variant.name);
        return fmt::format("{{ {}: {} }}", variant.name,
            variant.payload == Fields ? fmt::format("{{ {} }}", inline_members(variant.type()))
                                      : type_text(variant.type()));
    }

    std::string member(Field const& field)
    {
        return fmt::format("{}{}: {}", field.key, field.is(Field::Omittable) ? "?" : "", type_text(field.type()));
    }
    std::string members(Type const& record, std::string const& indent)
    {
        std::string text;
        for (auto const& field : record.fields)
            text += documentation(field.documentation, indent) + indent + member(field) + ";\n";
        return text;
    }
    std::string inline_members(Type const& record)
    {
        std::string text;
        for (auto const& field : record.fields)
            text += (text.empty() ? "" : "; ") + member(field);
        return text;
    }

    std::map<std::string_view, Type const*> m_named;
};

}

int main()
{
    auto const text = Bindings {}.text();
    return std::fwrite(text.data(), 1, text.size(), stdout) == text.size() ? 0 : 1;
}
