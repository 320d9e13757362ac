#include "src/transcription/live_preview.h"

#include "libs/base/log.h"
#include "libs/base/speech.h"
#include "src/text_clean_up/custom_words.h"
#include "src/transcription/stream_events.h"

#include <algorithm>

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
        StreamTextEvent shown { convert_chinese_script(committed, kind, m_settings.chinese_script),
            convert_chinese_script(tentative, kind, m_settings.chinese_script) };
        if (!m_settings.custom_words.empty())
            shown = { correct_committed(shown.committed), correct(shown.tentative) };
        m_shell->emit(stream_text_event, shown);
    }
    if (auto const now = Clock::now(); now - m_last_log >= log_interval) {
        log_debug(log_target,
            "Live preview perf: {:.2f}s streamed audio, {:.2f}s model compute ({:.2f}x real-time), {}",
            streamed_seconds(), compute_seconds(), speed(), counts());
        m_last_log = now;
    }
}

std::string LivePreview::correct(std::string_view text) const
{
    // While the language is open, English sounds might spoil another one.
    auto const language
        = m_evidence.kind == LanguageEvidence::Kind::Unknown ? std::string_view { "und" } : m_evidence.language();
    return correct_custom_words(text, m_settings.custom_words, m_settings.word_correction_threshold, language);
}

std::string LivePreview::correct_committed(std::string_view text)
{
    auto& [heard, corrected] = m_whole_sentences;
    if (!text.starts_with(heard)) // It turned out to be in another script.
        m_whole_sentences = {};
    auto const join = [](std::string_view before, std::string const& behind) {
        return fmt::format("{}{}{}", before, before.empty() || behind.empty() ? "" : " ", behind);
    };
    auto rest = text.substr(heard.size());
    if (auto const end = std::max({ rest.rfind(". ") + 1, rest.rfind("? ") + 1, rest.rfind("! ") + 1 }); end > 0) {
        corrected = join(corrected, correct(rest.substr(0, end)));
        heard += rest.substr(0, end);
        rest.remove_prefix(end);
    }
    return join(corrected, correct(rest));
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
