#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

typedef struct _GtkWidget GtkWidget;
typedef struct _WebKitWebContext WebKitWebContext;

namespace sorvek {

struct Invocation;

struct WebOptions {
    struct File {
        std::string mime_type;
        std::string bytes;
    };
    // What lies at a path of the pages' own address, "/index.html".
    std::function<std::optional<File>(std::string_view path)> read_page;
    std::filesystem::path data_folder;                    // for the pages' local storage
    std::vector<std::string> languages;                   // tags such as "de-AT", the most preferred first
    std::string start_script;                             // Runs in each page before the page's own scripts.
    std::function<void(Invocation)> invoke;               // A page calls the program.
    std::function<void(std::string link)> open;           // A page leads to an address outside.
    std::function<void(std::string_view label)> on_death; // A page's process has ended. It comes back by itself.
    bool allows_automation = false;                       // lets a WebDriver in
};

// What the pages of all windows share. Main thread.
class WebContext {
public:
    explicit WebContext(WebOptions);
    ~WebContext();

    WebKitWebContext* get() const;
    WebOptions const& options() const { return m_options; }
    // The pages' views. A WebDriver begins with the first one.
    void add_view(GtkWidget*);
    GtkWidget* first_view() const; // null before there is any

private:
    WebOptions const m_options;
    struct Context;
    std::unique_ptr<Context> m_context;
};

}
