#pragma once
#include "libs/platform/audio.h"

namespace sorvek {

// Microphones that a test steers. There are no loudspeakers.
class FakeAudio : public AudioSystem {
public:
    std::vector<AudioEndpoint> microphones;
    std::optional<AudioFailure> failure; // of every call
    AudioInputHandlers recording;        // of the last stream that was opened

    AudioResult<std::vector<AudioEndpoint>> endpoints(AudioFlow flow, std::chrono::nanoseconds) override
    {
        if (failure)
            return std::unexpected(*failure);
        return flow == AudioFlow::Input ? microphones : std::vector<AudioEndpoint> {};
    }
    AudioResult<> set_muted(std::string const&, bool, std::chrono::nanoseconds) override
    {
        return std::unexpected(AudioFailure::NotFound);
    }
    AudioResult<std::unique_ptr<AudioInput>> open_input(AudioEndpoint const&, AudioInputHandlers handlers) override
    {
        if (failure)
            return std::unexpected(*failure);
        recording = std::move(handlers);
        return std::make_unique<AudioInput>();
    }
    AudioResult<std::unique_ptr<AudioOutput>> open_output(
        std::optional<std::string> const&, std::uint32_t, std::uint16_t) override
    {
        return std::unexpected(AudioFailure::NotFound);
    }
};

}
