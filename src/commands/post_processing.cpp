#include "src/commands/post_processing.h"

#include "libs/base/text.h"
#include "src/post_processing/llm_client.h"

#include <algorithm>
#include <chrono>

namespace sorvek {

namespace {
    // Changes the settings with a function that may refuse, as long as it has changed nothing.
    template<typename Change>
    Result<> try_change(Shell& shell, Change change)
    {
        Result<> result;
        update_settings(shell, [&](AppSettings& settings) { result = change(settings); });
        return result;
    }

    template<typename Change>
    Result<> change_provider(Shell& shell, std::string const& id, Change change)
    {
        return try_change(shell, [&](AppSettings& settings) -> Result<> {
            auto const provider = std::ranges::find(settings.post_process_providers, id, &PostProcessProvider::id);
            if (provider == settings.post_process_providers.end())
                return fail(fmt::format("Provider '{}' not found", id));
            return change(settings, *provider);
        });
    }

    // The others' addresses and formats are given.
    bool is_custom(PostProcessProvider const& provider) { return provider.id == "custom"; }

    template<typename Change>
    Result<> change_prompt(Shell& shell, std::string const& id, Change change)
    {
        return try_change(shell, [&](AppSettings& settings) -> Result<> {
            auto const prompt = std::ranges::find(settings.post_process_prompts, id, &LLMPrompt::id);
            if (prompt == settings.post_process_prompts.end())
                return fail(fmt::format("Prompt with id '{}' not found", id));
            change(settings, *prompt);
            return {};
        });
    }
}

Result<> change_post_process_base_url_setting(Shell& shell, std::string id, std::string base_url)
{
    return change_provider(shell, id, [&](AppSettings&, PostProcessProvider& provider) -> Result<> {
        if (!is_custom(provider))
            return fail(fmt::format("Provider '{}' does not allow editing the base URL", provider.label));
        provider.base_url = std::move(base_url);
        return {};
    });
}

Result<> change_post_process_api_format_setting(Shell& shell, std::string id, PostProcessApiFormat format)
{
    return change_provider(shell, id, [&](AppSettings&, PostProcessProvider& provider) -> Result<> {
        if (!is_custom(provider))
            return fail(fmt::format("Provider '{}' does not allow changing the API format", provider.label));
        provider.api_format = format;
        return {};
    });
}

Result<> change_post_process_api_key_setting(Shell& shell, std::string id, std::string api_key)
{
    return change_provider(shell, id, [&](AppSettings& settings, PostProcessProvider&) -> Result<> {
        settings.post_process_api_keys[id].enter(std::move(api_key));
        return {};
    });
}

Result<> change_post_process_model_setting(Shell& shell, std::string id, std::string model)
{
    return change_provider(shell, id, [&](AppSettings& settings, PostProcessProvider&) -> Result<> {
        settings.post_process_models[id] = std::move(model);
        return {};
    });
}

Result<> set_post_process_provider(Shell& shell, std::string id)
{
    return change_provider(shell, id, [&](AppSettings& settings, PostProcessProvider&) -> Result<> {
        settings.post_process_provider_id = id;
        return {};
    });
}

Result<std::vector<std::string>> fetch_post_process_models(Shell& shell, std::string id)
{
    auto const settings = load_settings(shell);
    auto const provider = std::ranges::find(settings.post_process_providers, id, &PostProcessProvider::id);
    if (provider == settings.post_process_providers.end())
        return fail(fmt::format("Provider '{}' not found", id));
    if (id == "apple_intelligence")
        return fail("Apple Intelligence is only available on Apple silicon Macs running macOS 15 or later.");
    auto const key = settings.post_process_api_keys.find(id);
    std::string const api_key = key == settings.post_process_api_keys.end() ? "" : key->second.text();
    if (trim(api_key).empty() && !is_custom(*provider))
        return fail(fmt::format(
            "API key is required for {}. Please add an API key to list available models.", provider->label));
    return list_models(*provider, api_key, {});
}

Result<LLMPrompt> add_post_process_prompt(Shell& shell, std::string name, std::string prompt)
{
    LLMPrompt added { .id = {}, .name = std::move(name), .prompt = std::move(prompt) };
    update_settings(shell, [&](AppSettings& settings) {
        using namespace std::chrono;
        auto number = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
        auto& prompts = settings.post_process_prompts;
        // Another one may have been made in the same millisecond, or before the clock was set back.
        do
            added.id = fmt::format("prompt_{}", number++);
        while (std::ranges::find(prompts, added.id, &LLMPrompt::id) != prompts.end());
        prompts.push_back(added);
    });
    return added;
}

Result<> update_post_process_prompt(Shell& shell, std::string id, std::string name, std::string text)
{
    return change_prompt(shell, id, [&](AppSettings&, LLMPrompt& prompt) {
        prompt.name = std::move(name);
        prompt.prompt = std::move(text);
    });
}

Result<> delete_post_process_prompt(Shell& shell, std::string id)
{
    return try_change(shell, [&](AppSettings& settings) -> Result<> {
        auto& prompts = settings.post_process_prompts;
        if (prompts.size() < 2)
            return fail("Cannot delete the last prompt");
        if (std::erase_if(prompts, [&](LLMPrompt const& prompt) { return prompt.id == id; }) == 0)
            return fail(fmt::format("Prompt with id '{}' not found", id));
        auto& selected = settings.post_process_selected_prompt_id;
        if (selected == id)
            selected = prompts.empty() ? std::nullopt : std::optional { prompts.front().id };
        return {};
    });
}

Result<> set_post_process_selected_prompt(Shell& shell, std::string id)
{
    return change_prompt(
        shell, id, [&](AppSettings& settings, LLMPrompt&) { settings.post_process_selected_prompt_id = id; });
}

}
