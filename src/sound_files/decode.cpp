#include "src/sound_files/decode.h"

#include "libs/base/log.h"
#include "libs/base/resampler.h"
#include "libs/base/speech.h"
#include "src/sound_files/media_file.h"

#include <numeric>

namespace sorvek {

namespace {
    // What a damaged header claims beyond these would make hours of three seconds.
    constexpr std::uint32_t lowest_rate = 1'000;
    constexpr std::uint32_t highest_rate = 768'000;
    constexpr std::size_t block_length = 4 * speech_rate;

    void mix_down(MediaFile::Block const& block, std::vector<float>& mono)
    {
        mono.clear();
        for (auto rest = block.samples; !rest.empty(); rest = rest.subspan(block.channels)) {
            auto const frame = rest.first(block.channels);
            mono.push_back(std::accumulate(frame.begin(), frame.end(), 0.0F) / static_cast<float>(block.channels));
        }
    }
}

Result<std::vector<float>> decode_audio_file(std::filesystem::path const& path)
{
    std::vector<float> samples;
    samples.reserve(15 * 60 * speech_rate); // The system gives memory only as it is filled.
    auto const decoded = decode_audio_file(path, [&](std::span<float const> block) -> Result<> {
        samples.insert(samples.end(), block.begin(), block.end());
        return {};
    });
    if (!decoded)
        return std::unexpected(decoded.error());
    return samples;
}

Result<> decode_audio_file(std::filesystem::path const& path, TakeSamples const& take)
{
    auto const file = MediaFile::open(path);
    if (!file)
        return std::unexpected(file.error());

    std::uint32_t rate = 0;
    std::uint64_t frames = 0;
    std::optional<Resampler> resampler;
    std::vector<float> mono;
    std::vector<float> samples; // not taken yet
    for (;;) {
        auto const block = (*file)->next_block();
        if (!block)
            return std::unexpected(block.error());
        if (!*block)
            break;
        if (rate == 0) {
            rate = (*block)->sample_rate;
            if (rate < lowest_rate || rate > highest_rate)
                return fail(Error::Kind::Malformed,
                    fmt::format("Failed to set up resampling from {} Hz: the rate must lie between {} and {} Hz", rate,
                        lowest_rate, highest_rate));
            if (rate != speech_rate)
                resampler.emplace(rate, speech_rate, 1);
        }
        if ((*block)->sample_rate != rate)
            return fail(Error::Kind::Malformed, "The file's sample rate changes partway through");
        mix_down(**block, mono);
        frames += mono.size();
        if (resampler)
            resampler->push(mono, samples);
        else
            samples.insert(samples.end(), mono.begin(), mono.end());
        if (samples.size() >= block_length) {
            if (auto const taken = take(samples); !taken)
                return taken;
            samples.clear();
        }
    }
    if (rate == 0)
        return fail(Error::Kind::Malformed, "The file has no audio");
    if (resampler)
        resampler->finish((frames * speech_rate + rate - 1) / rate, samples);
    log_debug("tarvo_app_lib::audio_toolkit::audio::decode", "Decoded {:.1f}s of audio at {} Hz from {}",
        static_cast<double>(frames) / rate, rate, path.string());
    return take(samples);
}

}
