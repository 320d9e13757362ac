#pragma once
#include "src/engine_supervisor/supervisor.h"
#include "src/language_detection/transcript_language.h"
#include "src/settings/settings.h"
#include "src/text_clean_up/chinese_script.h"

namespace sorvek {

class Shell;

// Shows the text of a live stream as it grows, in the user's script and with their own words, and notes for the log how
// the engine keeps up. The engine's thread reports progress, the session's thread everything else.
class LivePreview {
public:
    LivePreview(Shell&, LanguageEvidence, AppSettings);

    void note_fed(std::size_t n_samples);
    void show(StreamProgress const&);
    // The stream is over. Nothing is shown afterwards, and the shell may go.
    void end();
    void log_end(FinalizedStream const*, std::size_t text_size);

private:
    // With the user's own words.
    std::string correct(std::string_view text) const;
    std::string correct_committed(std::string_view text);
    // For the log's lines, with m_mutex held.
    double streamed_seconds() const;
    double compute_seconds() const;
    double speed() const;
    std::string counts() const;

    std::mutex m_mutex;
    Shell* m_shell; // Null: the stream is over.
    LanguageEvidence const m_evidence;
    AppSettings const m_settings;

    // The committed text only grows, and an hour of it takes long to correct. So no sentence is corrected twice.
    struct {
        std::string heard;
        std::string corrected;
    } m_whole_sentences;

    Clock::duration m_compute_time {};
    Clock::time_point m_last_log = Clock::now();
    std::uint64_t m_frames_fed = 0;
    std::uint64_t m_updates_emitted = 0;
    std::uint64_t m_samples_fed = 0;
    StreamUpdate m_update;
};

}
