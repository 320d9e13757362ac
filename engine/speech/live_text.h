#pragma once
#include "engine/speech/english_writer.h"
#include "engine/speech/speech_model.h"

namespace ostrel {

// Decides which of the words of a live recogniser are settled. The recogniser changes its mind about the last ones
// while it listens; committed text must never change.
class LiveTextWriter {
public:
    explicit LiveTextWriter(LiveOptions const&);

    // What is being said, after each step of the recogniser.
    void revise(Utterance const& current);
    // Utterances that pauses have ended since the last call, and the end of the last pause.
    void close(std::span<Utterance const>, std::int64_t until_ms);
    // Everything was said.
    void end(std::int64_t until_ms);

    LiveText const& text() const { return m_text; }

private:
    struct Candidate {
        HeardWord word;
        int stood; // revisions that it survived, its first one included
    };
    bool is_new(HeardWord const&) const;
    void write_settled();
    void write_tentative();
    void append(std::string& text, std::span<WrittenWord const>) const;

    EnglishWriter m_writer; // of the words that are settled
    bool m_only_at_the_end;
    int m_agreement;
    LiveText m_text;
    std::string m_held; // words of closed utterances that may be committed only at the end
    std::vector<Candidate> m_candidates;
    std::int64_t m_closed_until_ms = 0;
    std::int64_t m_taken_until_ms = 0; // the end of the last word that is settled
};

}
