#include "src/start/environment.h"

#include "libs/base/file.h"
#include "libs/base/text.h"
#include "libs/platform/folders.h"
#include "src/start/portable.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include <fmt/format.h>

namespace sorvek {

namespace {
    constexpr auto vulkan_layers = "VK_LOADER_LAYERS_DISABLE";
    constexpr auto keep_vulkan_layers = "TARVO_KEEP_VULKAN_IMPLICIT_LAYERS";

    std::optional<std::string> g_original_hf_home;

    std::optional<std::string> environment_text(char const* variable)
    {
        auto const* const value = std::getenv(variable);
        return value ? std::optional<std::string> { value } : std::nullopt;
    }

    // Each connection to the X server reads a key, and each text needs connections. If the key lies in the user's home,
    // whose disk may hang, a copy in memory serves them.
    std::optional<std::filesystem::path> copy_display_key()
    {
        auto const home = environment_text("HOME").value_or("") + "/";
        auto const file = environment_text("XAUTHORITY").value_or(home + ".Xauthority");
        auto const key = file.starts_with(home) ? read_file(file) : fail("it is elsewhere");
        auto const folder = make_runtime_folder();
        if (!key || !folder || !write_file(*folder / "display-key", *key, 0600))
            return {};
        return *folder / "display-key";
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

std::string vulkan_layer_policy()
{
    return fmt::format("{}={}, {}={}", vulkan_layers, quoted(environment_text(vulkan_layers)), keep_vulkan_layers,
        is_env_truthy(keep_vulkan_layers));
}

ReplacedVariables const& prepare_desktop_environment()
{
    static auto const replaced = [] {
        ReplacedVariables replaced;
        auto const set = [&](char const* name, char const* value) {
            replaced.emplace(name, environment_text(name));
            setenv(name, value, 1);
        };
        set("GDK_BACKEND", "x11"); // Under Wayland no program may place a window above all others.
        if (auto const* const rendering = "WEBKIT_SKIA_ENABLE_CPU_RENDERING"; !std::getenv(rendering))
            set(rendering, "1"); // takes less memory, and the pages are small
        if (auto const key = copy_display_key())
            set("XAUTHORITY", key->c_str());
        return replaced;
    }();
    return replaced;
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

}
