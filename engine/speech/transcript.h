#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace ostrel {

// A word as a recogniser gives it: lower case, without punctuation.
struct HeardWord {
    std::string text;
    std::int64_t t0_ms;
    std::int64_t t1_ms;
};
// What was said between two pauses.
using Utterance = std::vector<HeardWord>;

struct RunOptions {
    bool written = true;         // with capitals and punctuation
    bool figures = true;         // "25" for "twenty five"
    std::int32_t timestamps = 0; // OSTREL_TIMESTAMPS_..., as asked for
    std::string language {};
};

struct Transcript {
    struct Segment {
        std::string text;
        std::int64_t t0_ms;
        std::int64_t t1_ms;
        std::int32_t first_word;
        std::int32_t n_words;
    };
    struct Word {
        std::string text;
        std::int64_t t0_ms;
        std::int64_t t1_ms;
        std::int32_t segment;
    };
    std::string text;
    std::string raw_text;
    std::string language {};
    std::int32_t timestamp_kind = 0;
    std::vector<Segment> segments;
    std::vector<Word> words;
    float decode_ms = 0;
};

// Writes utterances down as one text. Without a wish for anything else `text` is as people write; `raw_text` has the
// bare words.
Transcript write_transcript(std::span<Utterance const>, RunOptions const&);

}
