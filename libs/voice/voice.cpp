#include "libs/voice/voice.h"

#include "libs/platform/module.h"
#include "libs/voice/voice_module.h"

namespace sorvek {

Result<Sound> speak_plainly(std::string const& text, PlainVoice voice, float stretch)
{
    static auto const function = module_function("voice", "sorvek_speak_plainly");
    if (!function)
        return std::unexpected(function.error());
    Result<Sound> result;
    reinterpret_cast<decltype(&sorvek_speak_plainly)> (*function)(text, voice, stretch, result);
    return result;
}

Result<std::unique_ptr<VoiceModels>> VoiceModels::load(
    std::filesystem::path const& folder, VoiceFormat const& format, int threads)
{
    static auto const function = module_function("voice", "sorvek_load_voice_models");
    if (!function)
        return std::unexpected(function.error());
    Result<std::unique_ptr<VoiceModels>> result;
    reinterpret_cast<decltype(&sorvek_load_voice_models)> (*function)(folder, format, threads, result);
    return result;
}

}
