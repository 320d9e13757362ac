#pragma once
#include "src/settings/settings.h"

namespace sorvek {

// The commands that edit who rewrites transcripts, and with which prompts. What they refuse changes nothing.

Result<> change_post_process_base_url_setting(Shell&, std::string provider_id, std::string base_url);
Result<> change_post_process_api_format_setting(Shell&, std::string provider_id, PostProcessApiFormat);
Result<> change_post_process_api_key_setting(Shell&, std::string provider_id, std::string api_key);
Result<> change_post_process_model_setting(Shell&, std::string provider_id, std::string model);
Result<> set_post_process_provider(Shell&, std::string provider_id);

// What the provider offers, in its own order. Blocks until it has answered.
Result<std::vector<std::string>> fetch_post_process_models(Shell&, std::string provider_id);

Result<LLMPrompt> add_post_process_prompt(Shell&, std::string name, std::string prompt);
Result<> update_post_process_prompt(Shell&, std::string id, std::string name, std::string prompt);
Result<> delete_post_process_prompt(Shell&, std::string id);
Result<> set_post_process_selected_prompt(Shell&, std::string id);

}
