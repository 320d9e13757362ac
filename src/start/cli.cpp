#include "src/start/cli.h"

#include "libs/base/text.h"

#include <algorithm>
#include <bitset>
#include <charconv>
#include <string_view>
#include <type_traits>
#include <variant>

#include <fmt/format.h>

namespace sorvek {

namespace {
    using Member = std::variant<bool CliArgs::*, std::optional<std::filesystem::path> CliArgs::*,
        std::optional<std::string> CliArgs::*, std::optional<std::uint64_t> CliArgs::*>;

    struct Option {
        std::string_view name;
        char short_name;             // 0: none
        std::string_view value_name; // empty: a flag
        Member member;
        std::string_view help;

        std::string display() const
        {
            return value_name.empty() ? fmt::format("--{}", name) : fmt::format("--{} <{}>", name, value_name);
        }
    };

    constexpr Option options[] {
        { "start-hidden", 0, "", &CliArgs::start_hidden, "Start with the main window hidden" },
        { "no-tray", 0, "", &CliArgs::no_tray, "Disable the system tray icon" },
        { "toggle-transcription", 0, "", &CliArgs::toggle_transcription,
            "Toggle transcription on/off (sent to the running instance, or starts recording once Tarvo has launched)" },
        { "toggle-post-process", 0, "", &CliArgs::toggle_post_process,
            "Toggle transcription with post-processing on/off (sent to the running instance, or starts recording once "
            "Tarvo has launched)" },
        { "read-aloud", 0, "", &CliArgs::read_aloud,
            "Read the selected text aloud, or pause (sent to the running instance; does nothing if Tarvo isn't running "
            "yet)" },
        { "cancel", 0, "", &CliArgs::cancel,
            "Cancel the current operation (sent to the running instance; does nothing if Tarvo isn't running yet)" },
        { "debug", 0, "", &CliArgs::debug, "Enable debug mode with verbose logging" },
        { "transcribe-file", 'f', "WAV", &CliArgs::transcribe_file,
            "Transcribe this WAV (16 kHz mono) headlessly and exit. Runs the same batch transcription path as the app "
            "— no mic, no silence removal, no download (the model must already be installed). Long audio is still "
            "chunked at pauses, as in the app" },
        { "model", 0, "MODEL", &CliArgs::model,
            "Model id to load for --transcribe-file (default: the selected model)" },
        { "device-index", 0, "N", &CliArgs::device_index,
            "Hard-select the compute device for --transcribe-file by its registry index (see --list-devices). Omit to "
            "use the persisted accelerator setting. Ostrel (whisper-family) models only" },
        { "list-devices", 0, "", &CliArgs::list_devices, "List the Ostrel compute devices (with indices) and exit" },
        { "list-models", 0, "", &CliArgs::list_models,
            "List the available models (with ids) and exit. Pass an id to --model. Honors --json for machine-readable "
            "output" },
        { "repeat", 0, "N", &CliArgs::repeat, "Repeat the transcription N times (best_ms reports the fastest run)" },
        { "json", 0, "", &CliArgs::json, "Emit --transcribe-file results as JSON" },
    };

    // Breaks at blanks; a word longer than the line keeps its own.
    std::string wrapped(std::string_view text, std::size_t indent, std::size_t columns)
    {
        std::string result;
        std::size_t column = 0;
        while (!text.empty()) {
            auto const word = text.substr(0, text.find(' '));
            text.remove_prefix(std::min(text.size(), word.size() + 1));
            auto const is_lead_byte = [](unsigned char c) { return (c & 0xC0) != 0x80; };
            auto const width = static_cast<std::size_t>(std::ranges::count_if(word, is_lead_byte));
            if (column == 0 || (columns > 0 && column + 1 + width > columns)) {
                result += fmt::format("{}{:{}}", column == 0 ? "" : "\n", "", indent);
                column = indent;
            } else {
                result += ' ';
                ++column;
            }
            result += word;
            column += width;
        }
        return result;
    }

    std::string help(std::string_view program, std::size_t columns)
    {
        auto text = fmt::format("Sorvek - Speech to Text\n\nUsage: {} [OPTIONS]\n\nOptions:\n", program);
        auto const add = [&](char short_name, std::string const& display, std::string_view what) {
            auto const letter = short_name ? fmt::format("-{}, ", short_name) : "    ";
            text += fmt::format("  {}{}\n{}\n", letter, display, wrapped(what, 10, columns));
        };
        for (auto const& option : options)
            add(option.short_name, option.display(), option.help);
        add('h', "--help", "Print help");
        return text;
    }

    std::expected<std::uint64_t, std::string_view> parse_number(std::string_view text)
    {
        if (text.empty())
            return std::unexpected("cannot parse integer from empty string");
        auto const digits = text.substr(text.starts_with('+') ? 1 : 0);
        std::uint64_t number = 0;
        auto const [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
        if (error == std::errc::invalid_argument || end != digits.data() + digits.size())
            return std::unexpected("invalid digit found in string");
        if (error == std::errc::result_out_of_range)
            return std::unexpected("number too large to fit in target type");
        return number;
    }

    // Stores an option's value. Returns what is wrong with it, or nothing.
    std::string set_value(CliArgs& args, Option const& option, std::string_view value)
    {
        return std::visit(
            [&](auto member) -> std::string {
                using Value = std::remove_reference_t<decltype(args.*member)>;
                if constexpr (std::is_same_v<Value, bool>) {
                    args.*member = true;
                } else if constexpr (std::is_same_v<Value, std::optional<std::uint64_t>>) {
                    auto const number = parse_number(value);
                    if (!number)
                        return fmt::format(
                            "invalid value '{}' for '{}': {}", to_valid_utf8(value), option.display(), number.error());
                    args.*member = *number;
                } else {
                    if (std::is_same_v<Value, std::optional<std::string>> && !is_valid_utf8(value))
                        return fmt::format("invalid UTF-8 in the value for '{}'", option.display());
                    args.*member = value;
                }
                return {};
            },
            option.member);
    }
}

std::expected<CliArgs, CliEnd> parse_cli_args(std::span<char const* const> arguments, std::size_t columns)
{
    auto const program = arguments.empty() || !*arguments[0]
        ? "sorvek"
        : to_valid_utf8(std::filesystem::path { arguments[0] }.filename().native());
    auto const usage_error = [&](std::string const& problem) {
        return std::unexpected(CliEnd { 2,
            fmt::format(
                "error: {}\n\nUsage: {} [OPTIONS]\n\nFor more information, try '--help'.\n", problem, program) });
    };

    CliArgs args;
    std::bitset<std::size(options)> given;
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        std::string_view const argument { arguments[i] };
        auto const unexpected
            = [&] { return usage_error(fmt::format("unexpected argument '{}' found", to_valid_utf8(argument))); };
        if (!argument.starts_with('-') || argument == "-")
            return unexpected();

        // "--name", "--name=value", "-f", "-fvalue", "-f=value"
        auto const is_long = argument.starts_with("--");
        auto const name = is_long ? argument.substr(2, argument.find('=') - 2) : argument.substr(1, 1);
        auto rest = argument.substr((is_long ? 2 : 1) + name.size());
        if (is_long ? name == "help" && rest.empty() : name == "h")
            return std::unexpected(CliEnd { 0, help(program, columns) });
        auto const option = std::ranges::find_if(options, [&](Option const& candidate) {
            return is_long ? candidate.name == name : candidate.short_name != 0 && candidate.short_name == name[0];
        });
        if (option == std::end(options))
            return unexpected();

        std::optional<std::string_view> value;
        if (!rest.empty())
            value = rest.substr(rest.starts_with('=') ? 1 : 0);
        if (option->value_name.empty()) {
            if (value)
                return usage_error(
                    fmt::format("unexpected value '{}' for '{}' found", to_valid_utf8(*value), option->display()));
        } else if (!value) {
            // What looks like an option is one; "--model=-x" gives such a value.
            auto const* const next = i + 1 < arguments.size() ? arguments[i + 1] : "-?";
            if (next[0] == '-' && next[1] != 0)
                return usage_error(
                    fmt::format("a value is required for '{}' but none was supplied", option->display()));
            value = next;
            ++i;
        }
        if (auto const index = static_cast<std::size_t>(option - options); given.test(index))
            return usage_error(fmt::format("the argument '{}' cannot be used multiple times", option->display()));
        else
            given.set(index);
        if (auto const problem = set_value(args, *option, value.value_or("")); !problem.empty())
            return usage_error(problem);
    }
    return args;
}

}
