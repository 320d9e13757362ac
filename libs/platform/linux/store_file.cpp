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
            // The user keeps the file elsewhere: the link has to stay, so the new file is written beside its target.
            std::error_code error;
            for (int links = 0; links < 40 && is_symlink(m_path, error); ++links)
                m_path = m_path.parent_path() / read_symlink(m_path, error);
        }

        Registration lock() override
        {
            (void)make_private_folder(m_path.parent_path()); // Writing then fails too, and says why.
            // The folder itself is locked: the file is a new one after each write.
            FileDescriptor folder { open(m_path.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC) };
            while (folder && flock(folder.get(), LOCK_EX) != 0 && errno == EINTR) { }
            return Registration { [folder = std::move(folder)] {} };
        }

        Result<std::string> read() override { return read_file(m_path); }

        Result<> replace(std::string_view text) override
        {
            return write_file(m_path, text, mode, m_path.string() + ".new");
        }

        Result<> save_beside(std::string_view label, std::string_view text) override
        {
            return write_file(free_name_beside(m_path, label), text, mode);
        }

    private:
        std::filesystem::path m_path;
    };

}

std::unique_ptr<StoreFile> open_store_file(std::filesystem::path path)
{
    return std::make_unique<LinuxStoreFile>(std::move(path));
}

}
