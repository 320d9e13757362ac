#pragma once
#include "libs/platform/audio.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <functional>
#include <mutex>

namespace sorvek {

// Devices that a test steers. What isn't said of a stream holds for the last one that was set up.
class FakeAudio : public AudioSystem {
public:
    struct Device {
        std::string id;
        std::string name {};
        AudioFormat format { 48'000, 1 };
        bool is_default = false;
        AudioFlow flow = AudioFlow::Input;
    };
    std::vector<Device> devices;
    std::optional<AudioFailure> failure;        // of every call
    std::optional<AudioFailure> buffer_failure; // of a set-up that asks for a buffer length

    // Both wait until the stream plays. The packet's data must last until the stream has read it.
    void deliver(AudioPacket packet)
    {
        m_stream->change([&] { m_stream->packets.push_back(packet); });
    }
    void fail_stream(AudioFailure why)
    {
        m_stream->change([&] { m_stream->failure = why; });
    }
    std::optional<std::chrono::nanoseconds> buffer_length() const { return m_stream->buffer_length; }
    bool stream_is_open() const { return m_stream.use_count() > 1; }

    void change_default(std::string const& id)
    {
        for (auto& device : devices)
            device.is_default = device.id == id;
        m_on_default_change();
    }
    bool is_watched() const { return m_on_default_change != nullptr; }

    AudioResult<std::optional<AudioEndpoint>> default_endpoint(AudioFlow flow, Clock::time_point) override
    {
        if (failure)
            return std::unexpected(*failure);
        for (auto const& device : devices)
            if (device.is_default && device.flow == flow)
                return endpoint_of(device);
        return std::nullopt;
    }
    AudioResult<std::vector<AudioEndpoint>> endpoints(Clock::time_point) override
    {
        if (failure)
            return std::unexpected(*failure);
        std::vector<AudioEndpoint> endpoints;
        std::ranges::transform(devices, std::back_inserter(endpoints), endpoint_of);
        return endpoints;
    }
    AudioResult<std::unique_ptr<AudioClient>> create_client(AudioEndpoint const& endpoint, Clock::time_point) override
    {
        if (failure)
            return std::unexpected(*failure);
        auto const device = std::ranges::find(devices, endpoint.id, &Device::id);
        if (device == devices.end())
            return std::unexpected(AudioFailure::NotFound);
        return std::make_unique<Client>(*this, device->format);
    }
    AudioResult<Registration> watch_default(AudioFlow, std::move_only_function<void()> on_change) override
    {
        m_on_default_change = std::move(on_change);
        return Registration { [this] { m_on_default_change = nullptr; } };
    }
    AudioResult<std::unique_ptr<AudioOutput>> open_output(
        std::optional<std::string> const&, std::uint32_t, std::uint16_t) override
    {
        return std::unexpected(AudioFailure::NotFound);
    }
    AudioResult<std::unique_ptr<ClipPlayer>> open_player(std::optional<std::string> const&, Clock::time_point,
        std::move_only_function<void(std::uint64_t clip, AudioResult<>)>) override
    {
        return std::unexpected(AudioFailure::NotFound);
    }
    AudioResult<bool> is_muted(std::string const&, Clock::time_point) override
    {
        return std::unexpected(AudioFailure::NotFound);
    }
    AudioResult<> set_muted(std::string const&, bool, Clock::time_point) override
    {
        return std::unexpected(AudioFailure::NotFound);
    }

private:
    struct Stream {
        std::mutex mutex;
        std::move_only_function<void()> on_ready;
        std::optional<std::chrono::nanoseconds> buffer_length;
        std::deque<AudioPacket> packets;
        std::optional<AudioFailure> failure;
        std::atomic<bool> is_playing = false;

        void change(auto action)
        {
            is_playing.wait(false);
            std::lock_guard const lock { mutex };
            action();
            on_ready();
        }
        // What `result` gives, unless the stream has failed.
        auto look(auto result) -> AudioResult<decltype(result())>
        {
            std::lock_guard const lock { mutex };
            if (failure)
                return std::unexpected(*failure);
            if constexpr (std::is_void_v<decltype(result())>) {
                result();
                return {};
            } else {
                return result();
            }
        }
    };

    struct Client : AudioClient {
        Client(FakeAudio& owner, AudioFormat const& device_format)
            : audio(owner)
            , format(device_format)
        {
        }
        AudioFormat mix_format() const override { return format; }
        AudioResult<> set_up(AudioFormat const&, std::optional<std::chrono::nanoseconds> buffer_length,
            std::move_only_function<void()> on_ready) override
        {
            if (auto const refusal = audio.failure ? audio.failure
                    : buffer_length                ? audio.buffer_failure
                                                   : std::nullopt)
                return std::unexpected(*refusal);
            audio.m_stream = stream;
            stream->buffer_length = buffer_length;
            stream->on_ready = std::move(on_ready);
            return {};
        }
        AudioResult<> start() override
        {
            return stream->look([&] {
                stream->is_playing = true;
                stream->is_playing.notify_all();
            });
        }
        AudioResult<> stop() override
        {
            return stream->look([&] { stream->is_playing = false; });
        }
        AudioResult<std::optional<AudioPacket>> next_packet() override
        {
            return stream->look(
                [&] { return stream->packets.empty() ? std::nullopt : std::optional { stream->packets.front() }; });
        }
        AudioResult<> release_packet() override
        {
            return stream->look([&] { stream->packets.pop_front(); });
        }
        FakeAudio& audio;
        AudioFormat format;
        std::shared_ptr<Stream> stream = std::make_shared<Stream>();
    };

    static AudioEndpoint endpoint_of(Device const& device) { return { device.id, device.name, device.flow }; }

    std::shared_ptr<Stream> m_stream;
    std::move_only_function<void()> m_on_default_change;
};

}
