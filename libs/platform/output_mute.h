#pragma once
#include <optional>
#include <string>

namespace sorvek {

// The mute switches of the system's loudspeakers. Any thread; a call blocks for 250 ms at most. What can't be done is
// left undone.
class OutputMute {
public:
    virtual ~OutputMute() = default;

    struct Output {
        std::string id;
        std::optional<bool> is_muted; // Empty: the system doesn't tell.
    };
    // The default loudspeakers. Empty when there are none.
    virtual std::optional<Output> default_output() = 0;
    virtual void set_muted(std::string const& id, bool) = 0;
};

// The system's own. Never destroyed.
OutputMute& system_output_mute();

}
