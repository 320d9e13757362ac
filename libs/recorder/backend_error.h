#pragma once
#include "libs/audio_io/error.h"
#include "libs/recorder/records.h"

namespace sorvek::recorder {

// What a failure of the device layer means for the recorder, in words for the user. The class comes from the kind, and
// where that leaves it open from the text and the error number at its end.
CaptureBackendError backend_error_from_stream_error(audio_io::AudioIoError);
// The failure of opening or starting, with what was being done put in front.
CaptureBackendError backend_error_with_context(std::string_view context, audio_io::AudioIoError const&);

CaptureBackendError classify_backend_error(BackendErrorClass hint, std::string message);

// The number of a message that ends with "(os error -2004287484)".
std::optional<std::int32_t> os_error_code(std::string_view message);

}
