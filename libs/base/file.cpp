/*
 * Reads, lists, creates and replaces files through plain system calls, and turns each errno into
 * an Error that names the step and the path. The replacing functions meet in write_aside(), which
 * fills a second file and only then gives it the real name by rename or link. write_chosen_file()
 * first settles links, rights and special files, then takes the same path. Descriptors live in
 * FileDescriptor, so early returns close them.
 */
#include "libs/base/file.h"

#include <algorithm>
#include <cerrno>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fmt/chrono.h>

namespace sorvek {

namespace {
    std::unexpected<Error> file_error(char const* doing, std::filesystem::path const& path, int error_number)
    {
        // ENOTDIR means that a part of the path above the name is no folder, so nothing can lie
        // there.
        auto const missing = error_number == ENOENT || error_number == ENOTDIR;
        auto const kind = missing    ? Error::Kind::NotFound
            : error_number == EEXIST ? Error::Kind::AlreadyExists
                                     : Error::Kind::Unavailable;
        return fail(kind, fmt::format("{} {}: {}", doing, path.string(), system_error_text(error_number)));
    }
}

void FileDescriptor::close()
{
    if (m_fd >= 0)
        ::close(std::exchange(m_fd, -1));
}

Result<std::string> read_file(std::filesystem::path const& path, std::size_t limit)
{
    FileDescriptor const file { open(path.c_str(), O_RDONLY | O_CLOEXEC) };
    if (!file)
        return file_error("reading", path, errno);
    std::string content;
    struct stat status { };
    // The size is a hint for the reservation only. The loop below reads until read() gives 0, so a
    // file that grows or reports size 0 is still read whole.
    if (fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode))
        content.reserve(std::min<std::size_t>(static_cast<std::size_t>(status.st_size) + 1, limit));
    char buffer[65536];
    for (;;) {
        auto const count = read(file.get(), buffer, sizeof buffer);
        if (count == 0)
            return content;
        if (count < 0) {
            if (errno == EINTR)
                continue;
            return file_error("reading", path, errno);
        }
        // content.size() never exceeds limit, so the subtraction can't wrap, while adding to the
        // size could. Exactly limit bytes still pass.
        if (static_cast<std::size_t>(count) > limit - content.size())
            return fail(Error::Kind::Malformed, fmt::format("reading {}: longer than {} bytes", path.string(), limit));
        content.append(buffer, static_cast<std::size_t>(count));
    }
}

Result<std::vector<std::string>> list_folder(std::filesystem::path const& path)
{
    std::vector<std::string> names;
    std::error_code error;
    // A failed increment also makes the iterator equal to end, so the error is looked at after the
    // loop.
    for (std::filesystem::directory_iterator entry { path, error }, end; !error && entry != end; entry.increment(error))
        names.push_back(entry->path().filename().string());
    if (error)
        return file_error("listing", path, error.value());
    std::ranges::sort(names);
    return names;
}

Result<> make_private_folder(std::filesystem::path const& path)
{
    constexpr mode_t others = S_IRWXG | S_IRWXO;
    std::error_code ignored; // mkdir() fails then, and says why.
    // has_relative_path() is false for "/", which ends the recursion at the root.
    if (path.has_parent_path() && path.has_relative_path() && !exists(path.parent_path(), ignored))
        if (auto made = make_private_folder(path.parent_path()); !made)
            return made;
    if (mkdir(path.c_str(), S_IRWXU) == 0)
        return {};
    // Kept before stat() can overwrite it: if nothing is there, the reason of mkdir() is the one
    // to report.
    auto const error_number = errno;
    struct stat status { };
    if (stat(path.c_str(), &status) != 0)
        return file_error("making", path, error_number);
    if (!S_ISDIR(status.st_mode))
        return file_error("making", path, ENOTDIR);
    // A folder such as /tmp is everybody's on purpose. Some disks know no rights: that is the user's choice.
    if ((status.st_mode & others) != 0 && (status.st_mode & S_ISVTX) == 0)
        (void)!chmod(path.c_str(), status.st_mode & S_IRWXU);
    return {};
}

std::string free_name_beside(std::filesystem::path const& path, std::string_view label)
{
    auto const first = fmt::format("{}.{}-{:%Y-%m-%d-%H%M%S}", path.string(), label, fmt::gmtime(std::time(nullptr)));
    auto name = first;
    std::error_code ignored;
    // exists() gives false when it fails, so an unreadable folder ends the loop too. Taken names
    // get -2, then -3 and so on.
    for (int i = 2; std::filesystem::exists(name, ignored); ++i)
        name = fmt::format("{}-{}", first, i);
    return name;
}

Result<> write_all(int fd, std::string_view bytes)
{
    while (!bytes.empty()) {
        auto const count = write(fd, bytes.data(), bytes.size());
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            return fail(Error::Kind::Unavailable, system_error_text(errno));
        // If 4 of 10 bytes were taken, the next round offers the other 6.
        bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return {};
}

void never_wait_for_reader(int fd)
{
    struct stat status { };
    if (fstat(fd, &status) != 0 || (!S_ISFIFO(status.st_mode) && !isatty(fd)))
        return;
    // Opened once more: the flag would hold for all that share the present one, the user's shell too.
    auto const path = fmt::format("/proc/self/fd/{}", fd);
    FileDescriptor const own { open(path.c_str(), O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC) };
    // The number stays the same but now leads to the new opening; `own` closes its spare number.
    // If the opening failed, fd is left as it was.
    if (own)
        dup2(own.get(), fd);
}

// Writes beside the file, and has `publish` give that its name.
static Result<> write_aside(std::filesystem::path const& path, std::string_view content, mode_t mode, std::string aside,
    int (*publish)(char const* aside, char const* path))
{
    auto const is_named = !aside.empty();
    if (!is_named)
        aside = path.string() + ".XXXXXX";
    // mkostemp() writes the name it chose into `aside`, which publish() and unlink() need later.
    FileDescriptor const file { is_named ? open(aside.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode)
                                         : mkostemp(aside.data(), O_CLOEXEC) };
    if (!file)
        return file_error("writing", path, errno);
    // The order matters: content and rights are complete and flushed before the real name leads to
    // them. fchmod() sets the exact mode, which the umask or an older file under `aside` could
    // have changed.
    if (write_all(file.get(), content) && fchmod(file.get(), mode) == 0 && fsync(file.get()) == 0
        && publish(aside.c_str(), path.c_str()) == 0)
        return {};
    // unlink() may change errno, so the cause is saved first.
    auto const error_number = errno;
    unlink(aside.c_str());
    return file_error("writing", path, error_number);
}

Result<> write_file(std::filesystem::path const& path, std::string_view content, mode_t mode, std::string aside)
{
    return write_aside(path, content, mode, std::move(aside), rename);
}

Result<> write_new_file(std::filesystem::path const& path, std::string_view content, mode_t mode)
{
    return write_aside(path, content, mode, {}, [](char const* aside, char const* name) {
        // Unlike rename(), link() fails with EEXIST if the name is taken, which file_error()
        // reports as AlreadyExists. On success the file has two names, and the temporary one goes.
        auto const result = link(aside, name);
        if (result == 0)
            unlink(aside);
        return result;
    });
}

Result<> write_chosen_file(std::filesystem::path const& path, std::string_view content)
{
    std::error_code error;
    // Must be asked before open(), which creates the file.
    auto const is_new = !exists(path, error);
    // The system gives a new file its rights, and says whether an old one may be changed.
    FileDescriptor const file { open(path.c_str(), O_WRONLY | O_CREAT | O_NOCTTY | O_CLOEXEC, 0666) };
    struct stat status { };
    if (!file || fstat(file.get(), &status) != 0)
        return file_error("writing", path, errno);
    if (!S_ISREG(status.st_mode)) {
        auto const written = write_all(file.get(), content);
        return written ? written : std::unexpected(written.error().with_context("writing " + path.string()));
    }
    // rename() would replace a link itself, so the link is followed to its file first.
    auto const target = canonical(path, error);
    if (error)
        return file_error("writing", path, error.value());
    // For a new file these are the rights that open() gave it under the umask.
    auto written = write_file(target, content, status.st_mode & 0777);
    // Removes the empty file that open() made; one that was there before stays with its old
    // content.
    if (!written && is_new)
        remove(target, error);
    return written;
}

}
