#include "src/reader/voices.h"

#include "libs/base/file.h"
#include "libs/base/log.h"
#include "libs/base/thread.h"
#include "libs/platform/folders.h"
#include "libs/platform/http.h"
#include "libs/platform/sha256.h"
#include "src/models/hub_address.h"
#include "src/reader/reader.h"

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <mutex>

#include <fcntl.h>
#include <unistd.h>

namespace sorvek {

namespace {
    constexpr auto log_target = "tarvo_app_lib::reader::voices";

    bool is_complete(std::filesystem::path const& folder, VoiceFile const& file)
    {
        std::error_code error;
        return std::filesystem::file_size(folder / file.path, error) == file.size && !error;
    }

    // A file that still grows. Its end removes it, unless it was kept.
    class PartFile {
    public:
        explicit PartFile(std::filesystem::path const& final_path)
            : m_final_path(final_path)
            , m_path(std::filesystem::path { final_path }.replace_extension("part"))
            , m_file(open(m_path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600))
        {
            if (!m_file)
                m_error = errno;
        }
        PartFile(PartFile const&) = delete;
        ~PartFile()
        {
            m_file.close();
            if (!m_path.empty())
                unlink(m_path.c_str());
        }
        bool append(std::span<char const> bytes)
        {
            while (!m_error && !bytes.empty()) {
                auto const count = write(m_file.get(), bytes.data(), bytes.size());
                if (count >= 0)
                    bytes = bytes.subspan(static_cast<std::size_t>(count));
                else if (errno != EINTR)
                    m_error = errno;
            }
            return !m_error;
        }
        Result<> keep()
        {
            if (!m_error && (fsync(m_file.get()) != 0 || rename(m_path.c_str(), m_final_path.c_str()) != 0))
                m_error = errno;
            if (m_error)
                return fail(Error::Kind::Unavailable, system_error_text(m_error));
            m_path.clear();
            return {};
        }

    private:
        std::filesystem::path m_final_path;
        std::filesystem::path m_path;
        FileDescriptor m_file;
        int m_error = 0;
    };

    Result<> fetch(std::filesystem::path const& path, VoiceFile const& file, std::string const& url,
        std::function<void(std::uint64_t)> const& on_progress, std::stop_token const& stop)
    {
        PartFile part { path };
        Sha256 digest;
        std::uint64_t received = 0;
        auto status = 0;
        HttpReceiver receiver;
        receiver.head = [&](HttpAnswer const& answer) {
            status = answer.status;
            return status == 200;
        };
        receiver.data = [&](std::span<char const> bytes) {
            received += bytes.size();
            if (received > file.size || !part.append(bytes))
                return false;
            digest.add(bytes);
            on_progress(received);
            return true;
        };
        constexpr auto patience = std::chrono::seconds(30);
        HttpRequest const request {
            .url = url, .connect_limit = patience, .silence_limit = patience, .use_proxy = !is_loopback_url(url)
        };
        if (auto const answer = http_request(request, receiver, stop); !answer) {
            auto const& error = answer.error();
            switch (error.cause) {
            case HttpError::Cause::Cancelled:
                return fail(Error::Kind::Cancelled, "cancelled");
            case HttpError::Cause::TimedOut:
                return fail(Error::Kind::TimedOut,
                    error.stage == HttpError::Stage::Body ? "the download stalled" : "the server didn't answer");
            case HttpError::Cause::Failed:
                return fail(Error::Kind::Unavailable, error.message);
            case HttpError::Cause::Refused:
                if (received > file.size)
                    return fail(Error::Kind::Malformed, file.path + " is larger than expected");
                if (status != 200)
                    return fail(Error::Kind::Unavailable, fmt::format("the server answered with status {}", status));
                return part.keep(); // It knows why it took no more.
            }
        }
        if (digest.hex() != file.sha256)
            return fail(Error::Kind::Malformed, file.path + " arrived damaged");
        return part.keep();
    }

    // The one download that may run.
    struct VoiceStore {
        std::mutex mutex;
        std::condition_variable ended;
        bool downloading = false;
        std::uint64_t received = 0;
        std::stop_source stop;
    };
    VoiceStore& voice_store()
    {
        static auto& store = *new VoiceStore; // A download may outlive main().
        return store;
    }

    // No download begins meanwhile.
    Result<> delete_voice_files()
    {
        auto const folder = voice_folder();
        if (!folder)
            return std::unexpected(folder.error());
        auto& store = voice_store();
        std::unique_lock lock { store.mutex };
        store.stop.request_stop();
        store.ended.wait(lock, [&] { return !store.downloading; });
        std::error_code error;
        std::filesystem::remove_all(*folder, error); // Nothing to remove is no error.
        return error ? fail(Error::Kind::Unavailable, error.message()) : Result<> {};
    }

    // Reads the store: its mutex must be free.
    void emit_voice_download_status(Shell& shell, std::optional<std::string> error = {})
    {
        auto status = get_voice_download_status();
        status.error = std::move(error);
        shell.emit(voice_download_status, status);
    }

    Result<> run_download(Shell& shell, std::stop_token const& stop)
    {
        auto const folder = voice_folder();
        if (!folder)
            return std::unexpected(folder.error());
        Clock::time_point last_event {};
        auto const on_progress = [&](std::uint64_t received) {
            {
                std::lock_guard const lock { voice_store().mutex };
                voice_store().received = received;
            }
            if (auto const now = Clock::now(); now - last_event >= std::chrono::milliseconds(150)) {
                last_event = now;
                emit_voice_download_status(shell);
            }
        };
        auto const repository = hub_file_url("Supertone/supertonic-3", "724fb5abbf5502583fb520898d45929e62f02c0b", "");
        return fetch_voices(*folder, voice_files(), repository, on_progress, stop);
    }
}

std::span<VoiceFile const> voice_files()
{
    static VoiceFile const files[] = {
        { "LICENSE", 15007, "0d944a9110fed9a9602d60e0423a272903e7bd21ab060490774efc77c2275e9f" },
        { "onnx/duration_predictor.onnx", 3700147, "c3eb91414d5ff8a7a239b7fe9e34e7e2bf8a8140d8375ffb14718b1c639325db" },
        { "onnx/text_encoder.onnx", 36416150, "c7befd5ea8c3119769e8a6c1486c4edc6a3bc8365c67621c881bbb774b9902ff" },
        { "onnx/tts.json", 8253, "42078d3aef1cd43ab43021f3c54f47d2d75ceb4e75f627f118890128b06a0d09" },
        { "onnx/unicode_indexer.json", 277676, "9bf7346e43883a81f8645c81224f786d43c5b57f3641f6e7671a7d6c493cb24f" },
        { "onnx/vector_estimator.onnx", 256534781, "883ac868ea0275ef0e991524dc64f16b3c0376efd7c320af6b53f5b780d7c61c" },
        { "onnx/vocoder.onnx", 101424195, "085de76dd8e8d5836d6ca66826601f615939218f90e519f70ee8a36ed2a4c4ba" },
        { "voice_styles/F1.json", 292046, "bbdec6ee00231c2c742ad05483df5334cab3b52fda3ba38e6a07059c4563dbc2" },
        { "voice_styles/F2.json", 292423, "7c722c6a72707b1a77f035d67f0d1351ba187738e06f7683e8c72b1df3477fc6" },
        { "voice_styles/F3.json", 290794, "12f6ef2573baa2defa1128069cb59f203e3ab67c92af77b42df8a0e3a2f7c6ab" },
        { "voice_styles/F4.json", 291808, "c2fa764c1225a76dfc3e2c73e8aa4f70d9ee48793860eb34c295fff01c2e032b" },
        { "voice_styles/F5.json", 291479, "45966e73316415626cf41a7d1c6f3b4c70dbc1ba2bee5c1978ef0ce33244fc8d" },
        { "voice_styles/M1.json", 291748, "e35604687f5d23694b8e91593a93eec0e4eca6c0b02bb8ed69139ab2ea6b0a5b" },
        { "voice_styles/M2.json", 292055, "b76cbf62bac707c710cf0ae5aba5e31eea1a6339a9734bfae33ab98499534a50" },
        { "voice_styles/M3.json", 290198, "ea1ac35ccb91b0d7ecad533a2fbd0eec10c91513d8951e3b25fbba99954e159b" },
        { "voice_styles/M4.json", 291522, "ca8eefad4fcd989c9379032ff3e50738adc547eeb5e221b82593a6d7b3bac303" },
        { "voice_styles/M5.json", 291469, "dd22b92740314321f8ae11c5e87f8dd60d060f15dd3a632b5adf77f471f77af2" },
    };
    return files;
}

Result<std::filesystem::path> voice_folder()
{
    auto const data = data_folder();
    if (!data)
        return std::unexpected(data.error());
    return *data / "voices" / "supertonic-3";
}

bool are_voices_installed()
{
    auto const folder = voice_folder();
    return folder && std::ranges::all_of(voice_files(), [&](auto const& file) { return is_complete(*folder, file); });
}

Result<> fetch_voices(std::filesystem::path const& folder, std::span<VoiceFile const> files,
    std::string const& repository, std::function<void(std::uint64_t)> const& on_progress, std::stop_token stop)
{
    std::uint64_t done = 0;
    for (auto const& file : files) {
        if (!is_complete(folder, file)) {
            auto const path = folder / file.path;
            std::error_code error;
            std::filesystem::create_directories(path.parent_path(), error);
            if (error)
                return fail(Error::Kind::Unavailable, error.message());
            auto const on_file_progress = [&](std::uint64_t received) { on_progress(done + received); };
            if (auto const fetched = fetch(path, file, repository + file.path, on_file_progress, stop); !fetched)
                return fetched;
        }
        done += file.size;
        on_progress(done);
    }
    return {};
}

VoiceDownloadStatus get_voice_download_status()
{
    VoiceDownloadStatus status;
    {
        auto& store = voice_store();
        std::lock_guard const lock { store.mutex };
        status.downloading = store.downloading;
        if (status.downloading)
            status.received = store.received;
    }
    status.installed = !status.downloading && are_voices_installed();
    return status;
}

void download_voices(Shell& shell)
{
    auto& store = voice_store();
    std::stop_token stop;
    {
        std::lock_guard const lock { store.mutex };
        if (store.downloading)
            return;
        store.downloading = true;
        store.received = 0;
        store.stop = {};
        stop = store.stop.get_token();
    }
    emit_voice_download_status(shell);
    auto const end = [&shell](Result<> const& outcome) {
        {
            std::lock_guard const lock { voice_store().mutex };
            voice_store().downloading = false;
        }
        if (outcome || outcome.error().kind == Error::Kind::Cancelled) {
            emit_voice_download_status(shell);
        } else {
            log_error(log_target, "Voice download failed: {}", outcome.error().full_text());
            emit_voice_download_status(shell, outcome.error().full_text());
        }
        voice_store().ended.notify_all();
    };
    auto thread = start_thread("voice-download", [&shell, end, stop](auto const&) { end(run_download(shell, stop)); });
    if (thread)
        thread->detach();
    else
        end(std::unexpected(thread.error()));
}

void cancel_voice_download()
{
    std::lock_guard const lock { voice_store().mutex };
    voice_store().stop.request_stop();
}

Result<> delete_voices(Shell& shell)
{
    stop_reader(shell); // It reads their files.
    if (auto const deleted = delete_voice_files(); !deleted)
        return deleted;
    emit_voice_download_status(shell);
    return {};
}

}
