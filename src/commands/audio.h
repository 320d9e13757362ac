#pragma once
#include "libs/base/record.h"

namespace sorvek {

// What pages see of microphones, outputs and the user's privacy switches.

struct AudioDevice {
    std::string index; // "default", or what the setting stores
    std::string name;
    bool is_default = false;
};
template<>
Type const& type_of<AudioDevice>();

enum class PermissionAccess { Allowed, Denied, Unknown };
template<>
Type const& type_of<PermissionAccess>();

struct WindowsMicrophonePermissionStatus {
    bool supported = true;
    PermissionAccess overall_access {};
    PermissionAccess device_access {};      // for the whole machine
    PermissionAccess app_access {};         // for this user
    PermissionAccess desktop_app_access {}; // for this user's desktop programs
};
template<>
Type const& type_of<WindowsMicrophonePermissionStatus>();

struct CustomSounds { // whether the user has a sound of their own
    bool start = false;
    bool stop = false;
};
template<>
Type const& type_of<CustomSounds>();

// Reads the switches anew at each call.
WindowsMicrophonePermissionStatus get_windows_microphone_permission_status();
PermissionAccess overall_access(PermissionAccess device, PermissionAccess app, PermissionAccess desktop_app);

}
