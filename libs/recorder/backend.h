#pragma once
#include "libs/platform/audio.h"
#include "libs/recorder/error.h"
#include "libs/recorder/records.h"

namespace sorvek::recorder {

// The system's microphones. Created at the first use and never destroyed: threads that were let go may still use it.
std::shared_ptr<CaptureBackend> default_capture_backend();
std::shared_ptr<CaptureBackend> make_capture_backend(AudioSystem&);

// The microphones of the default backend as they are now, in the platform's order. Blocks while the platform answers.
Result<std::vector<InputDevice>> list_input_devices();

}
