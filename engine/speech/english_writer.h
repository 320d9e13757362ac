#pragma once
#include "engine/speech/english_numbers.h"
#include "engine/speech/transcript.h"
#include <string>
#include <vector>

namespace ostrel {

struct WrittenWord {
    char mark_before = 0; // the full stop or question mark that ends the sentence before it
    std::string text;     // "25" for two words that were heard
    std::int64_t t0_ms;
    std::int64_t t1_ms;
};

// Writes down what a recogniser hears, which gives lower-case words alone, as people write: sentences, names, figures.
// docs/engine.md says how often each rule is right.
//
//     writer.hear(word);              // for each word up to a pause
//     writer.end_utterance();
//     for (auto& word : writer.take()) ...
//     text += writer.last_mark();
//
// Other languages than English get a capital at the start and a full stop at the end. A copy of it can write what may
// still change.
class EnglishWriter {
public:
    explicit EnglishWriter(RunOptions const&);

    void hear(HeardWord);
    void end_utterance();
    // The words that nothing to come can change any more. Within an utterance the last ones may have to wait.
    std::vector<WrittenWord> take();
    // What ends the text. 0 if there is none to end.
    char last_mark() const;

private:
    struct Phrase {
        std::vector<WrittenWord> words;
        std::size_t n_heard; // words that it stands for
    };
    Phrase write_next(WordsAhead const&) const;
    bool ends_sentence(WordsAhead const&) const;
    std::string write_word(std::size_t i, WordsAhead const&) const;

    bool m_has_sentences; // with punctuation and capitals
    bool m_has_figures;
    bool m_is_english;

    std::vector<HeardWord> m_waiting; // of the current utterance
    bool m_utterance_has_ended = false;
    HeardWord m_last {};                       // the one before them
    std::vector<std::string> m_sentence_start; // the first words of the current sentence: they make it a question
    std::size_t m_sentence_length = 0;
};

}
