#pragma once
#include "libs/recorder/records.h"

namespace sorvek {

struct AppSettings;

// The device that the user's microphone was found to be: spares a look at all devices for each recording.
struct DeviceCache {
    struct Entry {
        std::string configured_name;
        std::string device_id;
    };
    std::optional<Entry> entry;
};

struct ResolvedDevice {
    std::optional<std::string> device_id {}; // Empty: the system's default microphone.
    bool from_cache = false;
};

// Finds the microphone that the settings name. May block while the system lists its devices. The default one stands in
// for it while it is unplugged, and when the system can't tell.
ResolvedDevice resolve_input_device(DeviceCache&, AppSettings const&, recorder::CaptureBackend&);

}
