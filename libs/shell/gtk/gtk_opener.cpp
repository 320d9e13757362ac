#include "libs/shell/gtk/gtk_opener.h"

#include "libs/platform/linux/glib.h"

#include <fmt/format.h>

#include <gtk/gtk.h>

namespace sorvek {

Result<> GtkOpener::open_folder(std::filesystem::path const& folder)
{
    std::error_code ignored; // Whoever can't be asked about isn't there.
    if (!is_directory(folder, ignored))
        return fail(Error::Kind::NotFound, fmt::format("{} is not there", folder.native()));
    GlibPtr<GFile> const file { g_file_new_for_path(folder.c_str()) };
    return open_address(GlibPtr<char> { g_file_get_uri(file.get()) }.get());
}

Result<> GtkOpener::open_address(std::string const& address)
{
    GlibPtr<GdkAppLaunchContext> const context { gdk_display_get_app_launch_context(gdk_display_get_default()) };
    auto* const launch = G_APP_LAUNCH_CONTEXT(context.get());
    for (auto const& [name, value] : m_variables)
        value ? g_app_launch_context_setenv(launch, name.c_str(), value->c_str())
              : g_app_launch_context_unsetenv(launch, name.c_str());
    GlibError error;
    if (!g_app_info_launch_default_for_uri(address.c_str(), launch, error.out()))
        return fail(Error::Kind::Unavailable, error.text());
    return {};
}

}
