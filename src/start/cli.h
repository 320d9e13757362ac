#pragma once
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

namespace sorvek {

// What the command line asks for. Never changes after parsing.
struct CliArgs {
    bool start_hidden = false;
    bool no_tray = false;
    bool toggle_transcription = false;
    bool toggle_post_process = false;
    bool read_aloud = false; // It and the next act only when a second start hands them to the running program.
    bool cancel = false;
    bool debug = false;
    std::optional<std::filesystem::path> transcribe_file {};
    std::optional<std::string> model {};
    std::optional<std::uint64_t> device_index {};
    bool list_devices = false;
    bool list_models = false;
    std::optional<std::uint64_t> repeat {};
    bool json = false;

    // Answers on the standard streams, without windows and beside a running program.
    bool is_headless() const { return transcribe_file || list_devices || list_models; }
    // Does what a shortcut does: desktops start the program so when its keys are pressed.
    bool is_key_command() const { return toggle_transcription || toggle_post_process || read_aloud || cancel; }
    // Starts nothing by itself.
    bool needs_running_program() const
    {
        return (cancel || read_aloud) && !toggle_transcription && !toggle_post_process;
    }
    bool operator==(CliArgs const&) const = default;
};

// A command line that ends the program: the help, with code 0, or a usage error, with code 2.
struct CliEnd {
    int exit_code = 0;
    std::string text;
};

// Reads what main() got, the program's own name first. The help is wrapped to `columns`; 0 leaves its lines long.
std::expected<CliArgs, CliEnd> parse_cli_args(std::span<char const* const> arguments, std::size_t columns = 0);

}
