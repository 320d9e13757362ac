#include "engine/speech/transcript.h"
#include "engine/include/ostrel.h"
#include "engine/speech/english_writer.h"

namespace ostrel {

Transcript write_transcript(std::span<Utterance const> utterances, RunOptions const& options)
{
    Transcript transcript;
    transcript.language = options.language;
    auto const append = [](std::string& text, std::string const& word) {
        if (!text.empty())
            text += ' ';
        text += word;
    };
    EnglishWriter writer(options);
    for (auto const& utterance : utterances) {
        if (utterance.empty())
            continue;
        for (auto const& heard : utterance) {
            append(transcript.raw_text, heard.text);
            writer.hear(heard);
        }
        writer.end_utterance();
        auto const segment = static_cast<std::int32_t>(transcript.segments.size());
        auto const first_word = static_cast<std::int32_t>(transcript.words.size());
        for (auto& word : writer.take()) {
            if (word.mark_before)
                transcript.words.back().text += word.mark_before;
            transcript.words.push_back({ std::move(word.text), word.t0_ms, word.t1_ms, segment });
        }
        transcript.segments.push_back({ "", utterance.front().t0_ms, utterance.back().t1_ms, first_word,
            static_cast<std::int32_t>(transcript.words.size()) - first_word });
    }
    if (transcript.words.empty())
        return transcript;
    if (auto const mark = writer.last_mark())
        transcript.words.back().text += mark;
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
