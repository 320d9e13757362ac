#include "src/transcription/live_preview.h"

#include "libs/base/log.h"
#include "libs/base/speech.h"
#include "src/text_clean_up/custom_words.h"
#include "src/transcription/stream_events.h"

namespace sorvek {

using namespace std::chrono_literals;

static constexpr std::string_view log_target = "tarvo_app_lib::managers::transcription";
static constexpr auto log_interval = 5s;

LivePreview::LivePreview(Shell& shell, LanguageEvidence evidence, AppSettings settings)
    : m_shell(&shell)
    , m_evidence(std::move(evidence))
    , m_settings(std::move(settings))
{
}

void LivePreview::note_fed(std::size_t n_samples)
{
    std::lock_guard const lock { m_mutex };
    ++m_frames_fed;
    m_samples_fed += n_samples;
}

void LivePreview::show(StreamProgress const& progress)
{
    std::lock_guard const lock { m_mutex };
    m_compute_time += progress.feed_time;
    m_update = progress.update;
    if (progress.text && m_shell) {
        ++m_updates_emitted;
        // Only both together tell the language: either may be a single character.
        auto const& [full, committed, tentative] = *progress.text;
        auto const kind = classify_chinese_text(committed + tentative, m_evidence);
        m_shell->emit(stream_text_event, { clean(committed, kind), clean(tentative, kind) });
    }
    if (auto const now = Clock::now(); now - m_last_log >= log_interval) {
        log_debug(log_target,
            "Live preview perf: {:.2f}s streamed audio, {:.2f}s model compute ({:.2f}x real-time), {}",
            streamed_seconds(), compute_seconds(), speed(), counts());
        m_last_log = now;
    }
}

std::string LivePreview::clean(std::string text, ChineseText kind) const
{
    text = convert_chinese_script(std::move(text), kind, m_settings.chinese_script);
    if (m_settings.custom_words.empty())
        return text;
    // While the language is open, English sounds might spoil another one.
    auto const language
        = m_evidence.kind == LanguageEvidence::Kind::Unknown ? std::string_view { "und" } : m_evidence.language();
    return correct_custom_words(text, m_settings.custom_words, m_settings.word_correction_threshold, language);
}

void LivePreview::end()
{
    std::lock_guard const lock { m_mutex };
    m_shell = nullptr;
}

void LivePreview::log_end(FinalizedStream const* finalized, std::size_t text_size)
{
    std::lock_guard const lock { m_mutex };
    if (finalized) {
        m_compute_time += finalized->finalize_time;
        m_update = finalized->update;
    }
    log_info(log_target,
        "Live preview finalized in {:.2f}s model compute for {:.2f}s streamed audio ({:.2f}x real-time): {}, {} chars",
        compute_seconds(), streamed_seconds(), speed(), counts(), text_size);
}

double LivePreview::streamed_seconds() const { return speech_seconds(m_samples_fed); }
double LivePreview::compute_seconds() const { return std::chrono::duration<double> { m_compute_time }.count(); }
double LivePreview::speed() const { return compute_seconds() > 0 ? streamed_seconds() / compute_seconds() : 0; }

std::string LivePreview::counts() const
{
    auto const seconds = [](std::int64_t milliseconds) { return static_cast<double>(milliseconds) / 1000; };
    return fmt::format("input_received={:.2f}s, committed_audio={:.2f}s, buffered={}ms, revision={}, {} frames fed, {} "
                       "updates emitted",
        seconds(m_update.input_received_ms), seconds(m_update.audio_committed_ms), m_update.buffered_ms,
        m_update.revision, m_frames_fed, m_updates_emitted);
}

}
