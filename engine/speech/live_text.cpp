#include "engine/speech/live_text.h"
#include "engine/include/ostrel.h"
#include <algorithm>

namespace ostrel {

namespace {
    // A word on which this many revisions agree is rarely changed by a later one.
    constexpr int default_agreement = 3;
}

LiveTextWriter::LiveTextWriter(LiveOptions const& options)
    : m_writer(options.run)
    , m_only_at_the_end(options.commit_policy == OSTREL_COMMIT_ON_FINALIZE)
    , m_agreement(options.agreement > 0 ? options.agreement : default_agreement)
{
}

void LiveTextWriter::revise(Utterance const& current)
{
    std::vector<HeardWord> open;
    std::ranges::copy_if(current, std::back_inserter(open), [&](auto const& word) { return is_new(word); });
    // The recogniser works in bursts. Between them it repeats itself, which confirms nothing.
    auto const text_of = [](Candidate const& candidate) -> auto const& { return candidate.word.text; };
    if (std::ranges::equal(open, m_candidates, {}, &HeardWord::text, text_of))
        return;
    std::vector<Candidate> next;
    bool same = true;
    for (std::size_t i = 0; i < open.size(); ++i) {
        same = same && i < m_candidates.size() && text_of(m_candidates[i]) == open[i].text;
        next.push_back({ open[i], same ? m_candidates[i].stood + 1 : 1 });
    }
    // The last word may still be the beginning of a longer one.
    std::size_t n_settled = 0;
    while (!m_only_at_the_end && n_settled + 1 < next.size() && next[n_settled].stood >= m_agreement) {
        m_writer.hear(open[n_settled]);
        m_taken_until_ms = open[n_settled].t1_ms;
        ++n_settled;
    }
    next.erase(next.begin(), next.begin() + static_cast<std::ptrdiff_t>(n_settled));
    m_candidates = std::move(next);
    write_settled();
    write_tentative();
}

void LiveTextWriter::close(std::span<Utterance const> utterances, std::int64_t until_ms)
{
    if (until_ms <= m_closed_until_ms)
        return;
    for (auto const& utterance : utterances) {
        for (auto const& word : utterance) {
            if (is_new(word))
                m_writer.hear(word);
        }
        m_writer.end_utterance();
        write_settled();
    }
    m_closed_until_ms = m_taken_until_ms = until_ms;
    if (!m_only_at_the_end)
        m_text.committed_ms = until_ms;
    m_candidates.clear();
    write_tentative();
}

void LiveTextWriter::end(std::int64_t until_ms)
{
    for (auto const& candidate : std::exchange(m_candidates, {}))
        m_writer.hear(candidate.word);
    m_writer.end_utterance();
    m_text.committed += std::exchange(m_held, {});
    append(m_text.committed, m_writer.take());
    if (auto const mark = m_writer.last_mark())
        m_text.committed += mark;
    m_text.tentative.clear();
    m_text.committed_ms = until_ms;
}

// Times move a little between revisions, so the middle of a word decides.
bool LiveTextWriter::is_new(HeardWord const& word) const { return (word.t0_ms + word.t1_ms) / 2 >= m_taken_until_ms; }

void LiveTextWriter::write_settled()
{
    auto const written = m_writer.take();
    append(m_only_at_the_end ? m_held : m_text.committed, written);
    if (!m_only_at_the_end && !written.empty())
        m_text.committed_ms = written.back().t1_ms;
}

void LiveTextWriter::write_tentative()
{
    m_text.tentative = m_held;
    auto writer = m_writer;
    for (auto const& candidate : m_candidates)
        writer.hear(candidate.word);
    writer.end_utterance();
    append(m_text.tentative, writer.take());
}

void LiveTextWriter::append(std::string& text, std::span<WrittenWord const> words) const
{
    for (auto const& word : words) {
        if (word.mark_before)
            text += word.mark_before;
        if (!text.empty() || !m_text.committed.empty())
            text += ' ';
        text += word.text;
    }
}

}
