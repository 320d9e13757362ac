#include "libs/recorder/device.h"

#include <utility>

namespace sorvek::recorder {

Device::Device(AudioSystem& system, AudioEndpoint endpoint)
    : m_system(system)
    , m_endpoint(std::move(endpoint))
{
}

Device::Device(AudioSystem& system, AudioFlow default_of)
    : m_system(system)
    , m_default_of(default_of)
{
}

AudioFlow Device::flow() const { return m_endpoint ? m_endpoint->flow : m_default_of; }

std::optional<AudioEndpoint> Device::resolve_endpoint(Clock::time_point until) const
{
    if (m_endpoint)
        return m_endpoint;
    return m_system.default_endpoint(m_default_of, until).value_or(std::nullopt);
}

Result<AudioFormat> Device::default_input_config(Clock::time_point until)
{
    if (!is_input_device())
        return refuse(RecorderErrorKind::Backend, "Device does not support input");
    if (auto const ready = ensure_client(until); !ready)
        return pass_on("Failed to get audio client", ready.error());
    return m_client->mix_format();
}

Result<std::unique_ptr<AudioClient>> Device::take_client(Clock::time_point until)
{
    if (auto const ready = ensure_client(until); !ready)
        return pass_on("Failed to build audio client", ready.error());
    return std::move(m_client);
}

Result<> Device::ensure_client(Clock::time_point until)
{
    if (m_client)
        return {};
    auto const endpoint = resolve_endpoint(until);
    if (!endpoint)
        return refuse(RecorderErrorKind::DeviceUnavailable, "Default device not found");
    auto client = m_system.create_client(*endpoint, until);
    if (!client)
        return std::unexpected(error_of(client.error()));
    m_client = std::move(*client);
    return {};
}

}
