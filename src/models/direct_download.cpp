#include "src/models/direct_download.h"

#include "libs/base/log.h"
#include "src/models/model_events.h"

namespace sorvek {

namespace {

    using Kind = DownloadError::Kind;

    constexpr std::string_view log_target = "tarvo_app_lib::managers::model::download";

    DownloadResult<> verify(DirectDownload const& wanted, ArrivingFile& file, DownloadReporter const& reporter)
    {
        auto const& model_id = reporter.context().model_id;
        reporter.shell().emit(model_verification_started, model_id);
        if (wanted.sha256) {
            if (auto const digest = file.digest(); digest != *wanted.sha256) {
                log_warn(
                    log_target, "SHA256 mismatch for model {}: expected {}, got {}", model_id, *wanted.sha256, digest);
                file.clear();
                return corrupt_download(model_id);
            }
            log_info(log_target, "SHA256 verified for model {}", model_id);
        }
        reporter.shell().emit(model_verification_completed, model_id);
        return {};
    }

}

std::filesystem::path partial_path(std::filesystem::path path) { return path += ".partial"; }

std::unexpected<DownloadError> corrupt_download(std::string_view model_id)
{
    return fail(Kind::Corrupt,
        fmt::format("Download verification failed for model {}: file is corrupt. Please retry.", model_id));
}

DownloadResult<> download_http_resumable(
    DirectDownload const& wanted, DownloadReporter& reporter, DownloadTimes const& times, std::stop_token const& stop)
{
    auto const& model_id = reporter.context().model_id;
    auto const opened = ArrivingFile::open(partial_path(wanted.path), stop);
    if (!opened)
        return std::unexpected(opened.error());
    auto& file = **opened;
    if (wanted.size && file.size() > *wanted.size)
        file.clear();
    if (wanted.size && file.size() == *wanted.size && file.size() > 0) {
        log_info(log_target, "Partial download of {} is already full-size; verifying", model_id);
    } else {
        if (file.size() > 0)
            log_info(log_target, "Resuming download of {} from byte {}", model_id, file.size());
        else
            log_info(log_target, "Starting fresh download of {} from {}", model_id, wanted.url);
        RemoteFile const remote { .url = wanted.url, .size = wanted.size, .has_digest = wanted.sha256.has_value() };
        if (auto const fetched = fetch_rest(remote, file, reporter, times, stop); !fetched)
            return fetched;
    }
    if (auto const verified = verify(wanted, file, reporter); !verified)
        return verified;
    return file.move_to(wanted.path);
}

}
