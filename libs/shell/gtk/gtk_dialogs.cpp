#include "libs/shell/gtk/gtk_dialogs.h"

#include "libs/base/channel.h"
#include "libs/base/text.h"
#include "libs/platform/linux/glib.h"
#include "libs/shell/shell.h"

#include <algorithm>

#include <gtk/gtk.h>

namespace sorvek {

using Paths = std::vector<std::filesystem::path>;

namespace {
    void add_filter(GtkFileChooser* chooser, FileFilter const& filter)
    {
        auto* const added = gtk_file_filter_new();
        gtk_file_filter_set_name(added, filter.name.c_str());
        for (auto const& extension : filter.extensions) {
            std::string pattern = "*."; // in any case: "*.[wW][aA][vV]"
            for (auto const letter : extension)
                pattern += g_ascii_isalpha(letter)
                    ? std::string { '[', g_ascii_tolower(letter), g_ascii_toupper(letter), ']' }
                    : std::string { letter };
            gtk_file_filter_add_pattern(added, pattern.c_str());
        }
        gtk_file_chooser_add_filter(chooser, added);
    }

    // A name that ends as one type does gets the ending of the type that the user has chosen now.
    void exchange_ending(GtkFileChooser* chooser, std::vector<FileFilter> const& filters)
    {
        auto* const chosen = gtk_file_chooser_get_filter(chooser);
        GlibPtr<char> const name { gtk_file_chooser_get_current_name(chooser) };
        if (!chosen || !name)
            return;
        std::filesystem::path file { name.get() };
        auto const is_ending = [&](std::string const& extension) {
            return equals_ignoring_ascii_case(file.extension().string(), "." + extension);
        };
        auto const has_ending
            = [&](FileFilter const& filter) { return std::ranges::any_of(filter.extensions, is_ending); };
        auto const type = std::ranges::find(filters, gtk_file_filter_get_name(chosen), &FileFilter::name);
        if (type == filters.end() || type->extensions.empty() || has_ending(*type)
            || std::ranges::none_of(filters, has_ending))
            return;
        gtk_file_chooser_set_current_name(chooser, file.replace_extension(type->extensions.front()).c_str());
    }

    // The choice of a type shows in the dialog alone: the chooser that stands for it never learns of it. A desktop's
    // own dialog, which some have in place of GTK's, does this for itself.
    void follow_type(std::vector<FileFilter> const& filters)
    {
        using Filters = std::vector<FileFilter>;
        auto const on_type = [](GtkFileChooser* dialog, void*, void* filters) {
            exchange_ending(dialog, *static_cast<Filters const*>(filters));
        };
        auto const forget = [](void* filters, GClosure*) { delete static_cast<Filters const*>(filters); };
        auto* const windows = gtk_window_list_toplevels();
        for (auto* window = windows; window; window = window->next)
            if (GTK_IS_FILE_CHOOSER_DIALOG(window->data))
                g_signal_connect_data(window->data, "notify::filter", G_CALLBACK(+on_type), new Filters(filters),
                    forget, GConnectFlags {});
        g_list_free(windows);
    }

    Paths chosen_files(GtkFileChooser* chooser)
    {
        Paths files;
        auto* const names = gtk_file_chooser_get_filenames(chooser);
        for (auto* name = names; name; name = name->next)
            files.emplace_back(static_cast<char const*>(name->data));
        g_slist_free_full(names, g_free);
        return files;
    }
}

void show_message(char const* text)
{
    auto* const dialog
        = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE, "%s", text);
    gtk_window_set_title(GTK_WINDOW(dialog), "Sorvek");
    gtk_dialog_run(GTK_DIALOG(dialog));
    gtk_widget_destroy(dialog);
}

Paths GtkDialogs::ask(int action, std::vector<FileFilter> const& filters, std::function<void(void*)> prepare)
{
    auto [answer, pending] = make_reply<Paths>();
    m_shell.post_to_main([&, answer = std::move(answer)]() mutable {
        auto* const dialog = gtk_file_chooser_native_new(
            "Sorvek", GTK_WINDOW(m_window), static_cast<GtkFileChooserAction>(action), nullptr, nullptr);
        for (auto const& filter : filters)
            add_filter(GTK_FILE_CHOOSER(dialog), filter);
        prepare(dialog);
        auto const on_response = [](GtkNativeDialog* dialog, int response, void* data) {
            std::unique_ptr<Answer<Paths>> const answer { static_cast<Answer<Paths>*>(data) };
            (*answer)(response == GTK_RESPONSE_ACCEPT ? chosen_files(GTK_FILE_CHOOSER(dialog)) : Paths {});
            g_object_unref(dialog);
        };
        g_signal_connect(dialog, "response", G_CALLBACK(+on_response), new Answer<Paths> { std::move(answer) });
        gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
    });
    return pending.wait().value_or(Paths {});
}

Paths GtkDialogs::open_files(std::vector<FileFilter> const& filters, bool multiple)
{
    return ask(GTK_FILE_CHOOSER_ACTION_OPEN, filters,
        [&](void* chooser) { gtk_file_chooser_set_select_multiple(GTK_FILE_CHOOSER(chooser), multiple); });
}

std::optional<std::filesystem::path> GtkDialogs::save_file(std::string name, std::vector<FileFilter> const& filters)
{
    auto const files = ask(GTK_FILE_CHOOSER_ACTION_SAVE, filters, [&](void* chooser) {
        gtk_file_chooser_set_do_overwrite_confirmation(GTK_FILE_CHOOSER(chooser), TRUE);
        gtk_file_chooser_set_current_name(GTK_FILE_CHOOSER(chooser), name.c_str());
        // It would be the folder that the program was started in.
        auto const* const documents = g_get_user_special_dir(G_USER_DIRECTORY_DOCUMENTS);
        gtk_file_chooser_set_current_folder(GTK_FILE_CHOOSER(chooser), documents ? documents : g_get_home_dir());
        follow_type(filters);
    });
    return files.empty() ? std::nullopt : std::optional { files.front() };
}

}
