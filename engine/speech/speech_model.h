#pragma once
#include "engine/failure.h"
#include "engine/model_file.h"
#include "engine/speech/transcript.h"
#include <memory>
#include <span>

namespace ostrel {

struct LiveText {
    std::string committed;         // only ever grows
    std::string tentative;         // follows it directly
    std::int64_t committed_ms = 0; // the audio that the committed text covers
};

// One recording that is transcribed while it comes in.
class LiveSpeech {
public:
    virtual ~LiveSpeech() = default;
    // Takes samples that are finite and within -1 and 1, as many as there are.
    virtual Result<> feed(std::span<float const>) = 0;
    virtual LiveText const& text() const = 0;
    // Hears what is left, and settles the text of the whole recording. Nothing may be fed after it.
    virtual Result<Transcript> finish() = 0;
};

struct LiveOptions {
    RunOptions run {};
    std::int32_t commit_policy = 0; // OSTREL_COMMIT_...
    std::int32_t agreement = 0;     // how often a word must have stood; 0: the model knows best
};

// A loaded model that transcribes speech. Calls come one at a time.
class SpeechModel {
public:
    virtual ~SpeechModel() = default;
    // Takes finite samples. n_threads 0: as many as are good for it.
    virtual Result<Transcript> transcribe(std::span<float const>, RunOptions const&, int n_threads) = 0;
    virtual Result<std::unique_ptr<LiveSpeech>> listen(LiveOptions const&) = 0;
};

// Loads the recogniser for a file's family, or fails with OSTREL_UNKNOWN_FAMILY.
using SpeechModelLoader = Result<std::unique_ptr<SpeechModel>> (*)(ModelFile&);

}
