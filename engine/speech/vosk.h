#pragma once
#include "engine/model_file.h"
#include "engine/speech/transcript.h"
#include <memory>
#include <mutex>
#include <random>
#include <span>

struct VoskModel;
struct VoskRecognizer;

namespace ostrel {

// The decoder's library, with the functions that are used.
struct Vosk {
    VoskModel* (*model_new)(char const* folder);
    void (*model_free)(VoskModel*);
    VoskRecognizer* (*recognizer_new)(VoskModel*, float sample_rate);
    void (*recognizer_free)(VoskRecognizer*);
    void (*set_words)(VoskRecognizer*, int);
    void (*set_partial_words)(VoskRecognizer*, int);
    int (*accept_waveform)(VoskRecognizer*, float const*, int);
    char const* (*result)(VoskRecognizer*);
    char const* (*partial_result)(VoskRecognizer*);
    char const* (*final_result)(VoskRecognizer*); // After it the recogniser knows no voice any more.
    void (*set_log_level)(int);

    // Opens the library at the first call that finds it.
    static Result<Vosk const*> get();
};

// A recogniser and the time on its clock: it counts on from one recording to the next.
struct Recognizer {
    std::unique_ptr<VoskRecognizer, void (*)(VoskRecognizer*)> handle { nullptr, nullptr };
    std::int64_t samples_heard = 0;
};

// The model in a file, for any number of listeners on any threads.
class LoadedVoskModel {
public:
    LoadedVoskModel(Vosk const&, VoskModel*);

    // A new recogniser spends 0.4 s on what one that was used already has. So one is kept between recordings, without
    // what it learned of the voice.
    Recognizer take_recognizer();
    void give_back(Recognizer);

private:
    Vosk const& m_vosk;
    std::unique_ptr<VoskModel, void (*)(VoskModel*)> m_model;
    std::mutex m_mutex;
    Recognizer m_spare; // goes before the model
};
using SharedVoskModel = std::shared_ptr<LoadedVoskModel>;
Result<SharedVoskModel> load_vosk_model(ModelFile&);

// Listens to one voice. What it heard before makes it understand better, so it may hear things in advance.
//
//     listener.hear(first_seconds);
//     listener.finish();                 // the text is dropped
//     listener.forget_text();
//     listener.hear(part);
//     auto const said = listener.finish();
class VoskListener {
public:
    VoskListener(Vosk const&, SharedVoskModel);
    ~VoskListener();

    // Takes samples within -1 and 1. The gain is applied on the way.
    void hear(std::span<float const> samples, float gain);
    // Ends the utterance with silence and gives all that was heard since the start, or since forget_text(). Times count
    // from there, where it was `now_ms`.
    std::vector<Utterance> finish();
    void forget_text(std::int64_t now_ms = 0);

    // What a pause has closed, and what is still being said.
    std::vector<Utterance> const& utterances() const { return m_utterances; }
    Utterance current() const;
    // Until when utterances() cover the audio.
    std::int64_t closed_ms() const { return m_closed_ms; }

private:
    void close_utterance();
    Utterance parse(char const* json, char const* list) const;
    std::int64_t heard_ms() const;

    Vosk const& m_vosk;
    SharedVoskModel m_model; // outlives the recogniser
    Recognizer m_recognizer;
    std::minstd_rand m_noise; // the same for every listener, so that texts are the same from run to run
    std::vector<float> m_buffer;
    std::vector<Utterance> m_utterances;
    std::int64_t m_text_start = 0; // on the recogniser's clock
    std::int64_t m_closed_ms = 0;
};

}
