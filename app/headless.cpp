#include "app/headless.h"

#include "libs/base/text.h"
#include "src/cli.h"
#include "src/managers/model/model_manager.h"
#include "src/settings/settings.h"

#include <algorithm>
#include <cstdio>

#include <fmt/format.h>

namespace sorvek {

namespace {

    // A reader that goes away early is none of our business: the rest is for nobody.
    void print(std::FILE* stream, std::string const& text)
    {
        std::fputs(text.c_str(), stream);
        std::fputc('\n', stream);
    }

    std::string model_list(std::vector<ModelInfo> const& models)
    {
        if (models.empty())
            return "No models available.";
        std::size_t width = 0;
        for (auto const& model : models)
            width = std::max(width, model.id.size());
        std::string text = "Available models (✓ = installed):";
        for (auto const& model : models) {
            // fmt would fill up to columns, of which some characters take two.
            auto const fill = width - static_cast<std::size_t>(std::ranges::count_if(model.id, [](char c) {
                return (static_cast<unsigned char>(c) & 0xc0) != 0x80;
            }));
            text += fmt::format("\n  {}  {}{}  {}{}", model.is_downloaded ? "✓" : " ", model.id, std::string(fill, ' '),
                model.name, model.is_recommended ? "  [recommended]" : "");
        }
        return text;
    }

}

int run_headless(Shell& shell, CliArgs const& args)
{
    share_settings_file(shell);
    auto const models = ModelManager::create(shell, ModelManager::Selection::Private);
    if (!models) {
        print(stderr, models.error().with_context("Failed to initialize model manager").full_text());
        return 1;
    }
    if (args.list_models && !args.list_devices) {
        auto const list = (*models)->get_available_models();
        print(stdout, args.json ? pretty_json_text(list) : model_list(list));
        if (!args.transcribe_file)
            return 0;
    }
    print(stderr, "This build of Sorvek can't transcribe files or list devices.");
    return 1;
}

}
