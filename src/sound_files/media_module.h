#pragma once
#include "src/sound_files/media_file.h"

namespace sorvek {

struct MediaSource {
    int fd;           // The media file closes it.
    std::string name; // tells the probe the extension
    std::function<void(std::string const& reason)> on_skipped_packet;
};

}

// The one function that the program calls in the module sorvek-media.so, found by its name.
extern "C" void sorvek_open_media_file(sorvek::MediaSource, sorvek::Result<std::unique_ptr<sorvek::MediaFile>>& result);
