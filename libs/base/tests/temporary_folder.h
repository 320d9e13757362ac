#pragma once
#include <cstdlib>
#include <filesystem>
#include <string>

namespace sorvek {

// An empty folder for one test, gone with all that it holds when the test ends.
//
//     TemporaryFolder const folder;
//     write_file(folder / "a.txt", "…");
class TemporaryFolder {
public:
    TemporaryFolder()
    {
        auto pattern = (std::filesystem::temp_directory_path() / "sorvek-test-XXXXXX").string();
        m_path = mkdtemp(pattern.data()); // Throws if there is none, which ends the test.
    }
    TemporaryFolder(TemporaryFolder const&) = delete;
    TemporaryFolder& operator=(TemporaryFolder const&) = delete;
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }

    std::filesystem::path const& path() const { return m_path; }
    std::filesystem::path operator/(std::filesystem::path const& name) const { return m_path / name; }

private:
    std::filesystem::path m_path;
};

}
