#pragma once
#include "libs/base/file.h"
#include "libs/platform/sha256.h"
#include "src/models/download_error.h"

#include <atomic>
#include <filesystem>
#include <memory>
#include <span>
#include <stop_token>

namespace sorvek {

// A model's file while it arrives. It is always a beginning of the whole, under another name: whatever ended a
// download, the next one goes on at the file's end, and needs to know nothing else.
//
//     auto file = ArrivingFile::open(folder / "model.gguf.partial", stop);
//     …                                             // (*file)->append(piece), from (*file)->size() on
//     if ((*file)->digest() == expected) (*file)->move_to(folder / "model.gguf");
//
// One thread at a time, but for size(). Errors of the kind Impossible are about this disk or this engine.
class ArrivingFile {
public:
    // Hashes what is there already, which takes a second for each GB.
    static DownloadResult<std::unique_ptr<ArrivingFile>> open(std::filesystem::path, std::stop_token const&);
    // Gives room back that wasn't used, and removes an empty file.
    ~ArrivingFile();

    std::uint64_t size() const { return m_size; }
    // Makes sure that the whole file will fit on the disk.
    DownloadResult<> reserve(std::uint64_t whole_size);
    // Fails as soon as the file's head names a family that the engine can't run, and keeps nothing then.
    DownloadResult<> append(std::span<char const>);
    void clear();
    // The SHA-256 of all of it. The last call but for clear() and move_to().
    std::string digest();
    // Gives it its final name, once it is safe on the disk. Replaces what has that name.
    DownloadResult<> move_to(std::filesystem::path const&);

private:
    ArrivingFile(std::filesystem::path, FileDescriptor);
    DownloadResult<> hash_existing(std::stop_token const&);
    DownloadResult<> check_family();

    std::filesystem::path m_path;
    FileDescriptor m_file;
    std::atomic<std::uint64_t> m_size = 0;
    std::uint64_t m_next_look; // for the family, once there are so many bytes
    Sha256 m_digest;
};

}
