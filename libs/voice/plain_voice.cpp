// The voice that ships: Debian's flite.

#include "libs/voice/voice_module.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include <flite/flite.h>

extern "C" {
cst_voice* register_cmu_us_rms(char const*);
cst_voice* register_cmu_us_slt(char const*);
}

using namespace sorvek;

// The library puts a fifth of a second of near silence before and behind each sentence. The first sound would come that
// much later, and every pause would be twice as long.
static std::span<short const> without_silence(std::span<short const> samples, std::size_t rate)
{
    auto const step = rate / 200; // 5 ms
    auto const is_loud = [&](std::size_t start) {
        auto const part = samples.subspan(start, std::min(step, samples.size() - start));
        double energy = 0;
        for (double const sample : part)
            energy += sample * sample;
        return std::sqrt(energy / static_cast<double>(part.size())) > 32768 * 0.00316; // -50 dB
    };
    std::size_t first = 0;
    while (first < samples.size() && !is_loud(first))
        first += step;
    if (first >= samples.size())
        return {};
    auto last = (samples.size() - 1) / step * step;
    while (!is_loud(last))
        last -= step;
    // Less would clip soft consonants.
    auto const start = first - std::min(first, rate / 50);
    return samples.subspan(start, std::min(last + step + rate / 20, samples.size()) - start);
}

void sorvek_speak_plainly(std::string const& text, PlainVoice speaker, float stretch, Result<Sound>& result)
{
    static std::mutex mutex; // The library has one state for all.
    std::lock_guard const lock { mutex };
    static cst_voice* const voices[] = { (flite_init(), register_cmu_us_slt(nullptr)), register_cmu_us_rms(nullptr) };
    auto* const voice = voices[speaker == PlainVoice::Male];
    feat_set_float(voice->features, "duration_stretch", stretch);
    auto* const wave = flite_text_to_wave(text.c_str(), voice);
    if (!wave) {
        result = fail("the voice made no sound");
        return;
    }
    auto const rate = static_cast<std::size_t>(wave->sample_rate);
    auto const samples = without_silence({ wave->samples, static_cast<std::size_t>(wave->num_samples) }, rate);
    result.emplace();
    result->sample_rate = static_cast<std::uint32_t>(rate);
    result->samples.reserve(samples.size());
    for (auto const sample : samples)
        result->samples.push_back(static_cast<float>(sample) / 32768);
    delete_wave(wave);
}
