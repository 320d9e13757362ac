#pragma once
#include "libs/base/record.h"

#include <filesystem>

namespace sorvek {

struct FileFilter {
    std::string name;
    std::vector<std::string> extensions; // without a point
};
template<>
Type const& type_of<FileFilter>();

// Asks the user for files. A desktop's shell manages it. Any thread but the main one: each waits for the user.
class Dialogs {
public:
    virtual ~Dialogs() = default;
    // Files that are there. Empty: the user chose none.
    virtual std::vector<std::filesystem::path> open_files(std::vector<FileFilter> const&, bool multiple) = 0;
    // A file to be written.
    virtual std::optional<std::filesystem::path> save_file(std::string proposed_name, std::vector<FileFilter> const&)
        = 0;
};

}
