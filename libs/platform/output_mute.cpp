#include "libs/platform/output_mute.h"

#include "libs/platform/audio.h"

namespace sorvek {

OutputMute& system_output_mute()
{
    static constexpr std::chrono::milliseconds limit { 250 };
    struct SystemOutputMute : OutputMute {
        std::optional<Output> default_output() override
        {
            auto const until = Clock::in(limit);
            auto const output = system_audio().default_endpoint(AudioFlow::Output, until);
            if (!output || !*output)
                return {};
            auto const is_muted = system_audio().is_muted((*output)->id, until);
            return Output { (*output)->id, is_muted ? std::optional { *is_muted } : std::nullopt };
        }
        void set_muted(std::string const& id, bool muted) override
        {
            (void)system_audio().set_muted(id, muted, Clock::in(limit));
        }
    };
    static auto* const outputs = new SystemOutputMute;
    return *outputs;
}

}
