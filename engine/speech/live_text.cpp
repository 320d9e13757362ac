#include "engine/speech/live_text.h"
#include "engine/include/ostrel.h"
#include <algorithm>

namespace ostrel {

namespace {
    // A word on which this many revisions agree is rarely changed by a later one.
    constexpr int default_agreement = 3;
}

LiveTextWriter::LiveTextWriter(LiveOptions const& options)
    : m_written(options.run.written)
    , m_only_at_the_end(options.commit_policy == OSTREL_COMMIT_ON_FINALIZE)
    , m_agreement(options.agreement > 0 ? options.agreement : default_agreement)
{
}

void LiveTextWriter::revise(Utterance const& current)
{
    std::vector<HeardWord> open;
    std::ranges::copy_if(current, std::back_inserter(open), [&](auto const& word) { return is_new(word); });
    // The recogniser works in bursts. Between them it repeats itself, which confirms nothing.
    if (std::ranges::equal(open, m_candidates, {}, &HeardWord::text, &Candidate::word))
        return;
    std::vector<Candidate> next;
    bool same = true;
    for (std::size_t i = 0; i < open.size(); ++i) {
        same = same && i < m_candidates.size() && m_candidates[i].word == open[i].text;
        next.push_back({ open[i].text, same ? m_candidates[i].stood + 1 : 1 });
    }
    // The last word may still be the beginning of a longer one.
    std::size_t n_settled = 0;
    while (!m_only_at_the_end && n_settled + 1 < next.size() && next[n_settled].stood >= m_agreement) {
        append(m_text.committed, next[n_settled].word);
        m_taken_until_ms = m_text.committed_ms = open[n_settled].t1_ms;
        ++n_settled;
    }
    next.erase(next.begin(), next.begin() + static_cast<std::ptrdiff_t>(n_settled));
    m_candidates = std::move(next);
    write_tentative();
}

void LiveTextWriter::close(std::span<Utterance const> utterances, std::int64_t until_ms)
{
    if (until_ms <= m_closed_until_ms)
        return;
    for (auto const& utterance : utterances) {
        for (auto const& word : utterance) {
            if (is_new(word))
                append(m_only_at_the_end ? m_held : m_text.committed, word.text);
        }
    }
    m_closed_until_ms = m_taken_until_ms = until_ms;
    if (!m_only_at_the_end)
        m_text.committed_ms = until_ms;
    m_candidates.clear();
    write_tentative();
}

void LiveTextWriter::end(std::int64_t until_ms)
{
    m_text.committed += std::exchange(m_text.tentative, {});
    if (m_written && !m_text.committed.empty())
        m_text.committed += '.';
    m_text.committed_ms = until_ms;
}

// Times move a little between revisions, so the middle of a word decides.
bool LiveTextWriter::is_new(HeardWord const& word) const { return (word.t0_ms + word.t1_ms) / 2 >= m_taken_until_ms; }

void LiveTextWriter::append(std::string& text, std::string const& word) const
{
    bool const first = text.empty() && m_text.committed.empty();
    if (!first)
        text += ' ';
    text += m_written ? written_word(word, first) : word;
}

void LiveTextWriter::write_tentative()
{
    m_text.tentative = m_held;
    for (auto const& candidate : m_candidates)
        append(m_text.tentative, candidate.word);
}

}
