#pragma once
#include "libs/voice/voice.h"

#include <cstddef>
#include <map>
#include <optional>
#include <variant>
#include <vector>

namespace sorvek {

namespace reading_event {
    struct TogglePause { };
    struct Pause { };
    struct Move { // to an earlier or later sentence
        int by = 0;
    };
    struct NewVoice { }; // or a new speed: what is made already sounds the old way
    struct Made {        // by the voice
        std::size_t sentence = 0;
        Sound clip {};
    };
    struct Heard { }; // to its end
}
using ReadingEvent = std::variant<reading_event::TogglePause, reading_event::Pause, reading_event::Move,
    reading_event::NewVoice, reading_event::Made, reading_event::Heard>;

struct ReadingStep {
    enum Kind {
        Make, // Ask the voice for this sentence.
        Play, // Its clip is there.
        Silence,
        Pause,
        Resume,
        End, // All was read.
    } kind;
    std::size_t sentence = 0;
};

// Decides what is made and played next. It hears of everything that happens to a reading, and says what to do; it never
// waits. One sentence at a time is with the voice: after a jump the wanted one is made next.
class ReadingSession {
public:
    // One that begins paused, because a dictation listens, waits until it is asked to go on.
    explicit ReadingSession(std::size_t sentence_count, bool is_paused = false)
        : m_count(sentence_count)
        , m_is_paused(is_paused)
    {
    }

    std::vector<ReadingStep> begin() { return next(); }
    std::vector<ReadingStep> handle(ReadingEvent);

    std::size_t current() const { return m_current; }
    bool is_paused() const { return m_is_paused; }
    bool is_playing() const { return m_is_playing; } // The current sentence was begun.
    Sound const& clip(std::size_t sentence) const { return m_clips.at(sentence); }

private:
    std::vector<ReadingStep> next(std::vector<ReadingStep> steps = {});

    std::size_t m_count;
    std::size_t m_current = 0;
    std::map<std::size_t, Sound> m_clips;
    std::optional<std::size_t> m_asked; // the sentence that is with the voice
    bool m_is_playing = false;
    bool m_is_paused;
};

}
