#pragma once
#include "libs/platform/linux/shortcuts/last_will.h"

#include <memory>
#include <mutex>

namespace sorvek {

// Serves RestKillWindow.
class PlasmaKillWindow : public std::enable_shared_from_this<PlasmaKillWindow> {
public:
    std::shared_ptr<void> rest();

private:
    std::mutex m_mutex;
    std::weak_ptr<void> m_rest; // what rest() has given out
    LastWill m_last_will;
};

}
