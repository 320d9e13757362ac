#include "src/start/start.h"

#include "libs/base/json.h"
#include "libs/base/log_targets.h"
#include "libs/base/record.h"
#include "libs/base/text.h"
#include "libs/platform/folders.h"
#include "libs/shell/shell.h"
#include "src/languages/system_languages.h"
#include "src/start/portable.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include <unistd.h>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib";
    constexpr auto vulkan_layers = "VK_LOADER_LAYERS_DISABLE";
    constexpr auto keep_vulkan_layers = "TARVO_KEEP_VULKAN_IMPLICIT_LAYERS";

    std::optional<std::string> g_original_hf_home;

    std::optional<std::string> environment_text(char const* variable)
    {
        auto const* const value = std::getenv(variable);
        return value ? std::optional<std::string> { value } : std::nullopt;
    }
}

bool is_env_truthy(char const* variable)
{
    auto const value = environment_text(variable);
    if (!value || !is_valid_utf8(*value))
        return false;
    constexpr std::array<std::string_view, 5> falsy { "", "0", "no", "off", "false" };
    return std::ranges::find(falsy, to_ascii_lower(trim(*value))) == falsy.end();
}

void prepare_environment()
{
    if (!is_env_truthy(keep_vulkan_layers))
        setenv(vulkan_layers, "~implicit~", 0); // A value that is there stays, also an empty one.
}

std::vector<std::string> const& prepare_desktop_environment()
{
    static auto const set = [] {
        std::vector<std::string> names;
        for (auto const& [name, value] : {
                 std::pair { "GDK_BACKEND", "x11" }, // Under Wayland no program may place a window above all others.
                 std::pair { "WEBKIT_SKIA_ENABLE_CPU_RENDERING", "1" }, // takes less memory, and the pages are small
             }) {
            if (!std::getenv(name) && setenv(name, value, 0) == 0)
                names.emplace_back(name);
        }
        return names;
    }();
    return set;
}

ConsoleLogFilter decide_start_values(std::optional<std::filesystem::path> const& data_folder)
{
    g_original_hf_home = environment_text("HF_HOME");
    if (data_folder) {
        // Even if it can't be made: the user's own data must stay untouched then.
        set_portable_folder(absolute(*data_folder));
        enter_portable_mode(absolute(*data_folder));
    } else {
        set_portable_folder(detect_portable_mode(executable_folder()));
    }
    return build_console_log_filter();
}

std::optional<std::string> const& original_hf_home() { return g_original_hf_home; }

Result<> start_logging(Shell& shell, ConsoleLogFilter console, bool headless)
{
    auto const folder = log_folder();
    if (!folder)
        return std::unexpected(folder.error());
    auto file = file_log_target(*folder);
    if (!file)
        return std::unexpected(std::move(file.error()));
    auto const emit = [&shell](LogLevel level, std::string line) {
        // Pages count the levels from trace, 1, to error, 5.
        shell.emit("log://log",
            json_text<Json>(Json::Object { { "message", std::move(line) }, { "level", 6 - static_cast<int>(level) } }));
    };
    set_log_sinks({ console_log_target(headless ? STDERR_FILENO : STDOUT_FILENO, std::move(console.filter)),
        std::move(*file), pages_log_target(emit) });
    if (console.warning)
        log_warn(log_target, "{}", *console.warning);
    return {};
}

void log_start_diagnostics()
{
    log_info(log_target, "Vulkan layer policy: {}={}, {}={}", vulkan_layers, quoted(environment_text(vulkan_layers)),
        keep_vulkan_layers, is_env_truthy(keep_vulkan_layers));
    auto const& system = system_languages();
    if (system.note)
        log_warn("tarvo_app_lib::system_languages", "{}", *system.note);
    log_info("tarvo_app_lib::system_languages", "System languages: {}", quoted(system.languages));
}

}
