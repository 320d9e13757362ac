#include "libs/recorder/pipeline.h"

#include "libs/base/log.h"
#include "libs/base/text.h"

namespace sorvek::recorder {

namespace {
    constexpr std::size_t longest_chunk = 10; // seconds
    constexpr std::size_t ring_length = 2;    // seconds: so far may the delivery thread fall behind

    void report_stream_error(CaptureShared& shared, Error error)
    {
        if (error.kind != RecorderErrorKind::Xrun)
            (void)shared.device_control.send({ DeviceControl::BackendError { std::move(error) } });
        else if (shared.callbacks > 0) // What is lost before the first audio is missed by nobody.
            ++shared.xruns;
    }
}

Result<CapturePipeline> open_capture_pipeline(CaptureBackend& backend, RecorderOptions const& options,
    std::shared_ptr<CaptureShared> const& shared, RecorderTimeouts const& timeouts)
{
    auto opened = backend.open_input_device(options.device);
    if (!opened)
        return std::unexpected(recorder_error_from_backend(std::move(opened.error()), std::nullopt));
    auto const device = (*opened)->device();
    shared->opened_device.set(device);
    auto const refuse = [&](RecorderErrorKind kind, std::string detail) {
        return std::unexpected(recorder_error_with_context(*shared, kind, std::move(detail)));
    };

    if (backend.requires_consent_check() && backend.microphone_consent() == MicrophoneConsent::Denied)
        return std::unexpected(recorder_error_with_context(*shared, RecorderErrorKind::PermissionDenied));

    auto const format = (*opened)->stream_format();
    if (format.channels == 0 || format.sample_rate == 0)
        return refuse(RecorderErrorKind::Backend,
            fmt::format("the device reports {} channels at {} Hz", format.channels, format.sample_rate));
    auto const selection = options.channel_selection;
    if (selection.kind == ChannelSelection::Kind::Single && selection.channel >= format.channels)
        return refuse(RecorderErrorKind::InvalidChannel,
            fmt::format(
                "channel {} requested; the device has {} (numbered from 0)", selection.channel, format.channels));

    auto const output_rate = options.sample_rate.value_or(format.sample_rate);
    auto const frames_per_chunk
        = options.frames_per_chunk.value_or(std::max<std::size_t>(1, (std::size_t { output_rate } + 50) / 100));
    if (frames_per_chunk > longest_chunk * output_rate)
        return refuse(RecorderErrorKind::UnsupportedFormat,
            fmt::format(
                "frames_per_chunk {} is more than {} s at {} Hz", frames_per_chunk, longest_chunk, output_rate));

    auto const slots = slots_per_frame(selection, format.channels);
    auto ring = std::make_shared<AudioRing>(ring_length * format.sample_rate * slots);
    DeliveryHalf delivery {
        .ring = ring,
        .slots_per_frame = slots,
        .device_rate = format.sample_rate,
        .callback_drain = timeouts.callback_drain,
        .resampler = { slots, format.sample_rate, output_rate, frames_per_chunk },
    };

    auto const starting_at = Clock::now();
    auto stream = (*opened)->start_capture_stream(
        [writer = CaptureWriter { std::move(ring), shared, selection, format.channels }](
            std::span<float const> samples) mutable { writer.push_capture_frames(samples); },
        [shared](Error error) { report_stream_error(*shared, std::move(error)); });
    if (!stream)
        return std::unexpected(recorder_error_from_backend(std::move(stream.error()), device));
    shared->stream_start.set(Clock::now());
    log_debug(
        "tarvo_recorder::capture::engine", "stream built and started in {}", duration_text(Clock::now() - starting_at));

    return CapturePipeline {
        .stream = std::move(*stream),
        .description = { device, format.sample_rate, format.channels, output_rate, slots, frames_per_chunk },
        .delivery = std::move(delivery),
    };
}

}
