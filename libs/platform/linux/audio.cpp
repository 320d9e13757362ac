#include "libs/platform/linux/audio_module.h"

#include "libs/base/log.h"
#include "libs/platform/module.h"

namespace sorvek {

namespace {
    AudioSystem* load_module()
    {
        auto const function = module_function("sound", "sorvek_audio_system");
        if (function)
            return reinterpret_cast<decltype(&sorvek_audio_system)>(*function)();
        log_error("tarvo_recorder::backend::audio_io", "No sound: {}", function.error().message);
        return nullptr;
    }

    // Most runs of the program neither hear nor make a sound: they don't load the sound server's library.
    class LateAudio : public AudioSystem {
    public:
        AudioResult<std::optional<AudioEndpoint>> default_endpoint(AudioFlow flow, Clock::time_point until) override
        {
            return call(&AudioSystem::default_endpoint, flow, until);
        }
        AudioResult<std::vector<AudioEndpoint>> endpoints(Clock::time_point until) override
        {
            return call(&AudioSystem::endpoints, until);
        }
        AudioResult<std::unique_ptr<AudioClient>> create_client(
            AudioEndpoint const& endpoint, Clock::time_point until) override
        {
            return call(&AudioSystem::create_client, endpoint, until);
        }
        AudioResult<Registration> watch_default(AudioFlow flow, std::move_only_function<void()> on_change) override
        {
            return call(&AudioSystem::watch_default, flow, std::move(on_change));
        }
        AudioResult<std::unique_ptr<AudioOutput>> open_output(
            std::optional<std::string> const& id, std::uint32_t sample_rate, std::uint16_t channels) override
        {
            return call(&AudioSystem::open_output, id, sample_rate, channels);
        }
        AudioResult<std::unique_ptr<ClipPlayer>> open_player(std::optional<std::string> const& id,
            Clock::time_point until, std::move_only_function<void(std::uint64_t clip, AudioResult<>)> on_end) override
        {
            return call(&AudioSystem::open_player, id, until, std::move(on_end));
        }
        AudioResult<bool> is_muted(std::string const& output_id, Clock::time_point until) override
        {
            return call(&AudioSystem::is_muted, output_id, until);
        }
        AudioResult<> set_muted(std::string const& output_id, bool muted, Clock::time_point until) override
        {
            return call(&AudioSystem::set_muted, output_id, muted, until);
        }

    private:
        template<typename Result, typename... Parameters, typename... Arguments>
        Result call(Result (AudioSystem::*member)(Parameters...), Arguments&&... arguments)
        {
            static auto* const module = load_module();
            if (!module)
                return std::unexpected(AudioFailure::ServiceNotRunning);
            return (module->*member)(std::forward<Arguments>(arguments)...);
        }
    };
}

AudioSystem& system_audio()
{
    static auto* const audio = new LateAudio; // Threads that hang in it outlive everything.
    return *audio;
}

}
