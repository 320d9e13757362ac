#pragma once
#include "libs/platform/output_mute.h"

#include <functional>
#include <mutex>

namespace sorvek {

// Keeps the loudspeakers quiet while somebody speaks, and gives them back as they were. What is muted stands in a small
// file meanwhile, so that a start after a crash can undo it: else they would stay mute for good, and every later
// recording take that for the user's wish. Any thread; a call blocks for 500 ms at most.
class LoudspeakerMute {
public:
    explicit LoudspeakerMute(OutputMute* loudspeakers)
        : m_loudspeakers(loudspeakers)
    {
    }

    // Undoes what a run that was killed has left. Once, before the first recording.
    void undo_earlier();
    // Nothing happens unless `is_wanted` says so under the lock: whoever changes its answer restores afterwards, and
    // must find this mute.
    void mute(std::function<bool()> const& is_wanted);
    void restore();
    // Restores, and never mutes again.
    void shut_down();

private:
    struct Mute {
        std::string output;
        std::optional<bool> was_muted;
    };
    void undo_earlier_locked();

    OutputMute* const m_loudspeakers;
    std::mutex m_mutex;
    std::optional<Mute> m_mute; // while they are muted by this program
    bool m_is_shut_down = false;
};

}
