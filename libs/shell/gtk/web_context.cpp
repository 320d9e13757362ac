/*
 * Sets up the one WebKit context that all pages share and answers their "app" addresses from
 * memory. A request reaches on_request(), which asks the options' read_page for the file and
 * either fails the request or passes the bytes on to answer(). If automation is allowed, a
 * starting session is given the first view that add_view() saw. WebKit's callbacks hold plain
 * pointers to the options and to Context, so both must stay where they are as long as requests or
 * sessions can arrive.
 */
#include "libs/shell/gtk/web_context.h"

#include "libs/base/log.h"
#include "libs/base/version.h"
#include "libs/platform/linux/glib.h"

#include <libsoup/soup.h>
#include <webkit2/webkit2.h>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::pages";

    void answer(WebKitURISchemeRequest* request, GInputStream* stream, std::int64_t size, std::string const& mime_type)
    {
        GlibPtr<WebKitURISchemeResponse> const response { webkit_uri_scheme_response_new(stream, size) };
        webkit_uri_scheme_response_set_content_type(response.get(), mime_type.c_str());
        // What fetch() sees.
        auto* const headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
        soup_message_headers_append(headers, "Content-Type", mime_type.c_str());
        // The response takes over `headers`, so they are not freed here.
        webkit_uri_scheme_response_set_http_headers(response.get(), headers);
        webkit_uri_scheme_request_finish_with_response(request, response.get());
    }

    void on_request(WebKitURISchemeRequest* request, void* data)
    {
        // This is the address of m_options, registered in the constructor.
        auto const& options = *static_cast<WebOptions const*>(data);
        auto const* const path = webkit_uri_scheme_request_get_path(request);
        auto const file = options.read_page(path);
        if (!file) {
            GlibPtr<GError> const error { g_error_new(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "page not found: %s", path) };
            return webkit_uri_scheme_request_finish_error(request, error.get());
        }
        // Copies the bytes, since `file` ends with this function while WebKit may still be reading
        // the stream. The stream keeps its own reference to them.
        GlibPtr<GBytes> const bytes { g_bytes_new(file->bytes.data(), file->bytes.size()) };
        GlibPtr<GInputStream> const stream { g_memory_input_stream_new_from_bytes(bytes.get()) };
        answer(request, stream.get(), static_cast<std::int64_t>(file->bytes.size()), file->mime_type);
    }
}

struct WebContext::Context {
    GlibPtr<WebKitWebContext> context;
    // Not owned: no reference is taken to the widget.
    GtkWidget* first_view = nullptr;

    static GtkWidget* on_create_view(WebKitAutomationSession*, void* data)
    {
        return static_cast<Context*>(data)->first_view;
    }
    static void on_automation(WebKitWebContext*, WebKitAutomationSession* session, void* data)
    {
        auto* const info = webkit_application_info_new();
        webkit_application_info_set_name(info, "Sorvek");
        webkit_automation_session_set_application_info(session, info);
        // The session keeps its own reference, so this one is given up.
        webkit_application_info_unref(info);
        // `data` is still the Context, from which on_create_view() reads the view when it is
        // asked, not now.
        g_signal_connect(session, "create-web-view", G_CALLBACK(on_create_view), data);
    }
};

WebContext::WebContext(WebOptions options)
    : m_options(std::move(options))
    , m_context(std::make_unique<Context>())
{
    // From here on only m_options counts, as `options` has been moved from. Local storage and
    // cache share one folder.
    GlibPtr<WebKitWebsiteDataManager> const data { webkit_website_data_manager_new("base-data-directory",
        m_options.data_folder.c_str(), "base-cache-directory", m_options.data_folder.c_str(), nullptr) };
    // Pages need no network. With a proxy, recordings would be asked for there: WebKit knows no exception for this
    // machine.
    webkit_website_data_manager_set_network_proxy_settings(data.get(), WEBKIT_NETWORK_PROXY_MODE_NO_PROXY, nullptr);
    // The context keeps its own reference to the data manager, so `data` may end with the
    // constructor. get() returns null before this line.
    m_context->context.reset(webkit_web_context_new_with_website_data_manager(data.get()));
    auto* const context = get();
    // The pages come from memory: there is nothing to cache.
    webkit_web_context_set_cache_model(context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    // The cast only fits the void pointer; on_request() reads the options as const again. A
    // WebContext can be neither copied nor moved, so the address stays valid for its whole life.
    webkit_web_context_register_uri_scheme(context, "app", on_request, const_cast<WebOptions*>(&m_options), nullptr);

    // Borrows the strings of m_options, so nothing is copied: "de-AT" and "en" become two pointers
    // and the closing null.
    std::vector<char const*> languages;
    for (auto const& language : m_options.languages)
        languages.push_back(language.c_str());
    if (languages.empty())
        languages.push_back("en"); // Otherwise it is the locale's name, and "C" makes the pages' formatting fail.
    // WebKit finds the end of the list by this null, so it must come last.
    languages.push_back(nullptr);
    webkit_web_context_set_preferred_languages(context, languages.data());

    if (m_options.allows_automation) {
        webkit_web_context_set_automation_allowed(context, TRUE);
        g_signal_connect(context, "automation-started", G_CALLBACK(Context::on_automation), m_context.get());
        log_warn(log_target, "TARVO_AUTOMATION lets a WebDriver control the pages");
    }
}

WebContext::~WebContext() = default;

WebKitWebContext* WebContext::get() const { return m_context->context.get(); }

void WebContext::add_view(GtkWidget* view)
{
    // Later views change nothing: the first stays the one for automation.
    if (!m_context->first_view)
        m_context->first_view = view;
}

GtkWidget* WebContext::first_view() const { return m_context->first_view; }

}
