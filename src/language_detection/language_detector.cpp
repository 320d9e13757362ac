#include "src/language_detection/language_detector.h"

#include "libs/base/clock.h"
#include "libs/base/elapsed.h"
#include "libs/base/log.h"
#include "libs/base/speech.h"
#include "src/settings/settings.h"
#include "src/voice_activity/smoothed_vad.h"

#include <algorithm>
#include <cmath>

namespace sorvek {

namespace {

    constexpr std::string_view log_target = "tarvo_app_lib::language_detection";
    constexpr std::string_view detector_log_target = "tarvo_app_lib::language_detection::detector";

    constexpr std::size_t shortest_speech = 8'000; // half a second

    std::vector<float> first_speech(AppSettings const& settings, std::span<float const> recording)
    {
        SmoothedVad vad { create_vad_backend(settings.vad_backend) };
        auto const wanted = settings.language_detection_window_samples();
        std::vector<float> speech;
        for (; recording.size() >= vad.frame_size() && speech.size() < wanted;
             recording = recording.subspan(vad.frame_size())) {
            auto const frame = vad.push_frame(recording.first(vad.frame_size()));
            if (!frame) {
                log_warn("tarvo_app_lib::managers::transcription", "Language detection: VAD failed: {}",
                    frame.error().full_text());
                return {};
            }
            speech.insert(speech.end(), frame->samples.begin(), frame->samples.end());
        }
        speech.resize(std::min(speech.size(), wanted));
        return speech;
    }

    std::optional<std::string> detected_language(LangidResult const& result, language_plan::Detect const& plan)
    {
        if (result.candidates.empty() || !std::isfinite(result.candidates[0].p))
            return std::nullopt;
        auto const label = std::ranges::find(plan.labels, result.candidates[0].label);
        if (label == plan.labels.end())
            return std::nullopt;
        return plan.languages[static_cast<std::size_t>(label - plan.labels.begin())];
    }

    std::string candidates_text(std::span<LangidCandidate const> candidates)
    {
        std::string text;
        for (auto const& candidate : candidates)
            text += fmt::format("{}{} {:.1f}%", text.empty() ? "" : ", ", candidate.label, candidate.p * 100);
        return text;
    }

}

TranscriptLanguage LanguageDetector::detect(std::optional<std::filesystem::path> const& model,
    language_plan::Detect const& plan, AppSettings const& settings, std::span<float const> recording)
{
    TranscriptLanguage fallback { {}, LanguageSource::Fallback };
    std::string note = "using the model's own detection";
    if (!plan.model_detects) {
        fallback.code = plan.languages[0];
        note = fmt::format("transcribing as {}, the first preferred language", plan.languages[0]);
    }

    if (!model) {
        log_info(log_target, "Language detection: the detector isn't downloaded; {}", note);
        return fallback;
    }
    auto const speech = first_speech(settings, recording);
    if (speech.size() < shortest_speech) {
        log_info(log_target, "Language detection: skipped, {:.2f} s of speech is under the 0.5 s minimum; {}",
            speech_seconds(speech.size()), note);
        return fallback;
    }

    auto const start = Clock::now();
    auto const result = identify(*model, speech, plan.labels);
    if (!result) {
        log_warn(log_target, "Language detection failed: {}; {}", result.error().full_text(), note);
        return fallback;
    }
    auto language = detected_language(*result, plan);
    auto const& candidates = result->candidates;
    auto const is_uncertain = candidates.size() > 1 && candidates[0].p < 1.5F * candidates[1].p;
    log_info(log_target, "Language detection: {} ({}; {:.2f} s of speech, allowed mass {:.1f}%{}, {} ms)",
        language.value_or("none"), candidates_text(candidates), speech_seconds(speech.size()),
        result->allowed_mass * 100, is_uncertain ? ", uncertain" : "", milliseconds_since(start));
    if (!language) {
        log_warn(log_target, "Language detection returned no usable language; {}", note);
        return fallback;
    }
    return { std::move(language), LanguageSource::Detected };
}

Result<LangidResult> LanguageDetector::identify(
    std::filesystem::path const& model, std::span<float const> speech, std::vector<std::string> const& labels)
{
    std::unique_lock lock { m_mutex };
    Result<LangidResult> result;
    if (auto const loaded = load(model); !loaded)
        result = std::unexpected(loaded.error());
    else if (auto answer = m_loaded->session.run(speech, labels))
        result = std::move(*answer);
    else
        result = fail(answer.error().display_text());
    lock.unlock();
    if (m_unload_requested)
        unload();
    return result;
}

Result<> LanguageDetector::load(std::filesystem::path const& path)
{
    if (m_loaded && m_loaded->path == path)
        return {};
    m_loaded.reset();
    auto const start = Clock::now();
    if (auto const started = ensure_cpu_backends(); !started)
        return fail(fmt::format("Failed to initialize ostrel CPU backend: {}", started.error()));
    auto model = load_engine_model(path, EngineBackend::Cpu);
    if (!model)
        return fail(fmt::format("Failed to load the language detector: {}", model.error().display_text()));
    auto session = open_langid_session(std::move(*model));
    if (!session)
        return fail(fmt::format("Model is not a language detector: {}", session.error().display_text()));
    log_info(detector_log_target, "Loaded the language detector {} in {} ms", path.string(), milliseconds_since(start));
    m_loaded.emplace(path, std::move(*session));
    return {};
}

void LanguageDetector::unload()
{
    m_unload_requested = true;
    std::unique_lock const lock { m_mutex, std::try_to_lock };
    if (!lock)
        return; // Whoever listens looks at the request afterwards.
    m_unload_requested = false;
    if (std::exchange(m_loaded, std::nullopt))
        log_debug(detector_log_target, "Language detector unloaded");
}

}
