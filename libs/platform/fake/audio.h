#pragma once
#include "libs/platform/audio.h"

namespace sorvek {

// Sound that a test steers: it lists what the test says, and hands out the handlers of what is recorded.
class FakeAudio : public AudioSystem {
public:
    std::vector<AudioEndpoint> inputs;
    std::vector<AudioEndpoint> outputs;
    std::optional<AudioFailure> failure;      // of every call
    AudioInputHandlers recording;             // of the last stream that was opened
    std::optional<std::string> opened_output; // what the last output was opened with

    AudioResult<std::vector<AudioEndpoint>> endpoints(AudioFlow flow, std::chrono::nanoseconds) override
    {
        if (failure)
            return std::unexpected(*failure);
        return flow == AudioFlow::Input ? inputs : outputs;
    }
    AudioResult<> set_muted(std::string const&, bool, std::chrono::nanoseconds) override { return {}; }
    AudioResult<std::unique_ptr<AudioInput>> open_input(AudioEndpoint const&, AudioInputHandlers handlers) override
    {
        if (failure)
            return std::unexpected(*failure);
        recording = std::move(handlers);
        return std::make_unique<AudioInput>();
    }
    AudioResult<std::unique_ptr<AudioOutput>> open_output(
        std::optional<std::string> const& id, std::uint32_t, std::uint16_t) override
    {
        if (failure)
            return std::unexpected(*failure);
        opened_output = id;
        return nullptr;
    }
};

}
