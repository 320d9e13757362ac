#include "libs/base/file.h"
#include "libs/platform/settings_store.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace sorvek {

namespace {

    // Settings are nobody else's business.
    constexpr mode_t mode = S_IRUSR | S_IWUSR;

    class LinuxStoreFile : public StoreFile {
    public:
        explicit LinuxStoreFile(std::filesystem::path path)
            : m_path(std::move(path))
        {
        }

        Registration lock() override
        {
            std::error_code ignored; // Writing then fails too, and says why.
            std::filesystem::create_directories(m_path.parent_path(), ignored);
            // The folder itself is locked: the file is a new one after each write.
            FileDescriptor folder { open(m_path.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC) };
            while (folder && flock(folder.get(), LOCK_EX) != 0 && errno == EINTR) { }
            return Registration { [folder = std::move(folder)] {} };
        }

        Result<std::string> read() override { return read_file(m_path); }

        Result<> replace(std::string_view text) override
        {
            // Always the same name: what a killed process leaves behind is overwritten, not collected.
            auto const aside = m_path.string() + ".new";
            if (auto written = write_new(aside, text); !written)
                return written;
            if (rename(aside.c_str(), m_path.c_str()) != 0)
                return std::unexpected(failure().error().with_context("writing " + m_path.string()));
            return {};
        }

        Result<> save_beside(std::string_view label, std::string_view text) override
        {
            return write_new(free_name_beside(m_path, label), text); // Nobody else takes it: the folder is locked.
        }

    private:
        static Result<> write_new(std::string const& name, std::string_view text)
        {
            FileDescriptor const file { open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode) };
            auto written = file ? write_all(file.get(), text) : failure();
            if (written && fsync(file.get()) != 0)
                written = failure();
            if (written)
                return written;
            unlink(name.c_str());
            return std::unexpected(written.error().with_context("writing " + name));
        }
        static Result<> failure() { return fail(Error::Kind::Unavailable, system_error_text(errno)); }

        std::filesystem::path m_path;
    };

}

std::unique_ptr<StoreFile> open_store_file(std::filesystem::path path)
{
    return std::make_unique<LinuxStoreFile>(std::move(path));
}

}
