#pragma once
#include "src/models/transfer.h"

#include <filesystem>

namespace sorvek {

// A file at a fixed address.
struct DirectDownload {
    std::string url;
    std::filesystem::path path; // It gets this name when it is whole. Until then ".partial" follows.
    std::optional<std::uint64_t> size {};
    std::optional<std::string> sha256 {}; // in lower-case hexadecimal digits
};

// Goes on where an earlier try stopped. Tells the pages how far it is, and when the file is being verified.
DownloadResult<> download_http_resumable(
    DirectDownload const&, DownloadReporter&, DownloadTimes const&, std::stop_token const&);

std::filesystem::path partial_path(std::filesystem::path);
// The error of a file that is whole, and not the right one.
std::unexpected<DownloadError> corrupt_download(std::string_view model_id);

}
