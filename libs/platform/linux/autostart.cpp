#include "libs/platform/autostart.h"

#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/platform/folders.h"

namespace sorvek {

namespace {
    // A program's path as the Exec line of a desktop file wants it: quoted for its own rules, and every backslash twice
    // because all values of such a file are read that way first. "%" begins a placeholder.
    std::string exec_value(std::string const& path)
    {
        std::string value = "\"";
        for (auto const letter : path) {
            if (letter == '\\')
                value += R"(\\\\)";
            else if (letter == '"' || letter == '`' || letter == '$')
                value.append(R"(\\)") += letter;
            else if (letter == '%')
                value += "%%";
            else
                value += letter;
        }
        return value += '"';
    }

    Result<std::filesystem::path> entry_path()
    {
        auto const own_folder = config_folder();
        if (!own_folder)
            return std::unexpected(own_folder.error());
        return own_folder->parent_path() / "autostart/dev.sorvek.Sorvek.desktop";
    }

    Result<> write_entry(
        std::filesystem::path const& entry, std::filesystem::path const& program, std::string_view further_lines)
    {
        auto const content = fmt::format("[Desktop Entry]\nType=Application\nName=Sorvek\nExec={}\nTerminal=false\n{}",
            exec_value(program.native()), further_lines);
        if (read_file(entry) == content)
            return {};
        std::error_code error;
        std::filesystem::create_directories(entry.parent_path(), error);
        return write_file(entry, content);
    }
}

Result<> set_autostart(std::filesystem::path const& program, bool enabled)
{
    auto const found = entry_path();
    if (!found)
        return std::unexpected(found.error());
    auto const& entry = *found;
    std::error_code error;
    if (!enabled) {
        std::filesystem::remove(entry, error); // One that isn't there is no error.
        return error ? fail(Error::Kind::Unavailable, fmt::format("removing {}: {}", entry.native(), error.message()))
                     : Result<> {};
    }
    return write_entry(entry, program, "");
}

Result<> set_autostart(bool enabled) { return set_autostart(executable_folder() / "sorvek", enabled); }

Result<bool> autostart_is_enabled()
{
    auto const entry = entry_path();
    if (!entry)
        return std::unexpected(entry.error());
    std::error_code error;
    return exists(*entry, error);
}

Result<> write_hidden_desktop_file(std::filesystem::path const& folder, std::filesystem::path const& program)
{
    return write_entry(folder / "dev.sorvek.Sorvek.desktop", program, "NoDisplay=true\n");
}

void apply_autostart_setting(bool enabled)
{
    if (auto const done = set_autostart(enabled); !done) {
        log_warn("tarvo_app_lib::autostart", "Failed to apply autostart setting (enabled={}): {}", enabled,
            done.error().full_text());
    }
}

}
