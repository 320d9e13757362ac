#include "engine/speech/transcript.h"
#include "engine/include/ostrel.h"

namespace ostrel {

std::string written_word(std::string const& heard, bool first)
{
    auto word = heard;
    // "i", "i'm", "i'll", but not "in".
    bool const is_i = word.starts_with('i') && (word.size() == 1 || word[1] == '\'');
    if ((first || is_i) && word[0] >= 'a' && word[0] <= 'z')
        word[0] = static_cast<char>(word[0] - 'a' + 'A');
    return word;
}

Transcript write_transcript(std::span<Utterance const> utterances, RunOptions const& options)
{
    Transcript transcript;
    transcript.language = options.language;
    auto const append = [](std::string& text, std::string const& word) {
        if (!text.empty())
            text += ' ';
        text += word;
    };
    for (auto const& utterance : utterances) {
        if (utterance.empty())
            continue;
        auto const segment = static_cast<std::int32_t>(transcript.segments.size());
        auto const first_word = static_cast<std::int32_t>(transcript.words.size());
        transcript.segments.push_back({ "", utterance.front().t0_ms, utterance.back().t1_ms, first_word,
            static_cast<std::int32_t>(utterance.size()) });
        for (auto const& heard : utterance) {
            append(transcript.raw_text, heard.text);
            auto const text = options.written ? written_word(heard.text, transcript.words.empty()) : heard.text;
            transcript.words.push_back({ text, heard.t0_ms, heard.t1_ms, segment });
        }
    }
    if (transcript.words.empty())
        return transcript;
    if (options.written)
        transcript.words.back().text += '.';
    for (auto const& word : transcript.words) {
        append(transcript.text, word.text);
        append(transcript.segments[static_cast<std::size_t>(word.segment)].text, word.text);
    }

    // No recogniser here has tokens, so words are the finest that can be given.
    transcript.timestamp_kind
        = options.timestamps == OSTREL_TIMESTAMPS_AUTO || options.timestamps > OSTREL_TIMESTAMPS_WORD
        ? std::int32_t { OSTREL_TIMESTAMPS_WORD }
        : options.timestamps;
    if (transcript.timestamp_kind < OSTREL_TIMESTAMPS_WORD) {
        transcript.words.clear();
        for (auto& segment : transcript.segments)
            segment.first_word = segment.n_words = 0;
    }
    if (transcript.timestamp_kind < OSTREL_TIMESTAMPS_SEGMENT)
        transcript.segments.clear();
    return transcript;
}

}
