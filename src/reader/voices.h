#pragma once
#include "libs/base/error.h"
#include "src/reader/reader_records.h"

#include <filesystem>
#include <functional>
#include <span>
#include <stop_token>

// The voices that read 31 languages: 17 files, 401 MB, fetched when the user asks for them.
namespace sorvek {

struct VoiceFile {
    std::string path; // in the voice folder, with "/"
    std::uint64_t size = 0;
    std::string sha256;
};
std::span<VoiceFile const> voice_files();

Result<std::filesystem::path> voice_folder();
// Whether all files are there in full length.
bool are_voices_installed();

// Fetches what is missing, one file after the other. Blocks; `on_progress` gets the bytes that are there so far.
// A failure leaves whole files alone; its message is for the user. `repository` ends with the revision.
Result<> fetch_voices(std::filesystem::path const& folder, std::span<VoiceFile const>, std::string const& repository,
    std::function<void(std::uint64_t received)> const& on_progress, std::stop_token);

// What pages ask for. Progress reaches them as VoiceDownloadStatus events. One download runs at a time.
VoiceDownloadStatus get_voice_download_status();
void download_voices(Shell&); // Returns at once. Does nothing while one runs.
void cancel_voice_download();
Result<> delete_voices(Shell&); // Ends a running download and the reader first. Blocks.

}
