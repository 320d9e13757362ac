#pragma once
#include "libs/shell/events.h"

namespace sorvek {

enum class ReaderState { Stopped, Loading, Playing, Paused };
// What is being read aloud.
struct ReaderStatus {
    ReaderState state = ReaderState::Stopped;
    std::string sentence;
    std::uint64_t index = 0; // of the sentence, from 0
    std::uint64_t total = 0; // sentences
    float speed = 1;
    bool operator==(ReaderStatus const&) const = default;
};
template<>
Type const& type_of<ReaderState>();
template<>
Type const& type_of<ReaderStatus>();
inline constexpr Event<ReaderStatus> reader_status { "reader-status" };

enum class ReaderAction { Toggle, Previous, Next, Slower, Faster, Stop };
template<>
Type const& type_of<ReaderAction>();

// Whether the voices are there, or on their way.
struct VoiceDownloadStatus {
    bool installed = false;
    bool downloading = false;
    std::uint64_t received = 0; // bytes of the running download
    std::uint64_t total = 401'291'751;
    std::optional<std::string> error; // why the download that just ended failed
};
template<>
Type const& type_of<VoiceDownloadStatus>();
inline constexpr Event<VoiceDownloadStatus> voice_download_status { "voice-download-status" };

}
