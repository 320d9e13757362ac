#pragma once
#include "libs/base/error.h"

#include <cstdint>
#include <filesystem>
#include <limits>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <sys/types.h>

namespace sorvek {

// Owns a file descriptor.
class FileDescriptor {
public:
    FileDescriptor() = default;
    explicit FileDescriptor(int fd)
        : m_fd(fd)
    {
    }
    FileDescriptor(FileDescriptor&& other) noexcept
        : m_fd(std::exchange(other.m_fd, -1))
    {
    }
    FileDescriptor& operator=(FileDescriptor&& other) noexcept
    {
        if (this != &other) {
            close();
            m_fd = std::exchange(other.m_fd, -1);
        }
        return *this;
    }
    ~FileDescriptor() { close(); }

    int get() const { return m_fd; }
    explicit operator bool() const { return m_fd >= 0; }
    int release() { return std::exchange(m_fd, -1); }
    void close();

private:
    int m_fd = -1;
};

// The whole file. Fails with NotFound if it isn't there, Unavailable for want of rights or a fault of the disk, and
// Malformed when it is longer than `limit`. The message begins with "reading", the path and a colon.
Result<std::string> read_file(
    std::filesystem::path const&, std::size_t limit = std::numeric_limits<std::size_t>::max());

// The names of all that lies in the folder, in the order of their bytes. Fails as read_file() does.
Result<std::vector<std::string>> list_folder(std::filesystem::path const&);

// Makes a folder that only this user can look into, and those above it. One that is there is closed to others.
Result<> make_private_folder(std::filesystem::path const&);

// Replaces the file as one step: writes beside it, flushes, renames. A crash or a full disk leaves the old content.
// `aside` is the path to write to first. Under a lock one that is always the same may be given: what a killed process
// leaves behind is then overwritten, not collected.
Result<> write_file(std::filesystem::path const&, std::string_view content, mode_t mode = 0644, std::string aside = {});
// The same unless the file is there: then it fails with AlreadyExists. Of several who try, one succeeds.
Result<> write_new_file(std::filesystem::path const&, std::string_view content, mode_t mode = 0644);

// Writes a file of the user's choice, as a whole. One that is there keeps its rights, a link leads to its file, and
// what is no plain file, such as a pipe, is written to as it is.
Result<> write_chosen_file(std::filesystem::path const&, std::string_view content);

// A free name for a copy that is to be kept: "settings.json.damaged-2025-03-05-150700".
std::string free_name_beside(std::filesystem::path const&, std::string_view label);

// Writes all of it, however often the system takes a part only.
Result<> write_all(int fd, std::string_view bytes);

// From now on a write fails where it would wait for a reader: a terminal that was stopped with Ctrl+S, a full pipe.
// Whoever shares the stream notices nothing. Other kinds of file, and terminals of another user, stay as they are.
void never_wait_for_reader(int fd);

}
