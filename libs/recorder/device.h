#pragma once
#include "libs/recorder/error.h"

namespace sorvek::recorder {

// What a stream can be recorded from: one endpoint, or whichever is the default of its flow at each use. One thread at
// a time; calls that take a time block until the system has answered, or to that time.
class Device {
public:
    Device(AudioSystem&, AudioEndpoint);
    Device(AudioSystem&, AudioFlow default_of);

    AudioSystem& system() const { return m_system; }
    AudioFlow flow() const;
    bool is_input_device() const { return flow() == AudioFlow::Input; }
    bool follows_default() const { return !m_endpoint; }

    // What it stands for now. Empty: there is no default.
    std::optional<AudioEndpoint> resolve_endpoint(Clock::time_point until) const;
    // What an input delivers by itself.
    Result<AudioFormat> default_input_config(Clock::time_point until);
    // A client for one stream: the one that told the format, else another.
    Result<std::unique_ptr<AudioClient>> take_client(Clock::time_point until);

private:
    Result<> ensure_client(Clock::time_point until);

    AudioSystem& m_system;
    std::optional<AudioEndpoint> m_endpoint;
    AudioFlow m_default_of = AudioFlow::Input;
    std::unique_ptr<AudioClient> m_client;
};

}
