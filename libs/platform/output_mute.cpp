#include "libs/platform/output_mute.h"

#include "libs/platform/audio.h"

#include <algorithm>

namespace sorvek {

OutputMute& system_output_mute()
{
    static constexpr std::chrono::milliseconds limit { 250 };
    struct SystemOutputMute : OutputMute {
        std::optional<Output> default_output() override
        {
            auto const outputs = system_audio().endpoints(AudioFlow::Output, limit);
            if (!outputs)
                return {};
            auto const found = std::ranges::find_if(*outputs, &AudioEndpoint::is_default);
            if (found == outputs->end())
                return {};
            return Output { found->id, found->is_muted };
        }
        void set_muted(std::string const& id, bool muted) override { (void)system_audio().set_muted(id, muted, limit); }
    };
    static auto* const outputs = new SystemOutputMute;
    return *outputs;
}

}
