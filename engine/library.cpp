#include "engine/library.h"
#include <dlfcn.h>
#include <fmt/format.h>

namespace ostrel {

namespace {
    std::filesystem::path& folder()
    {
        static std::filesystem::path path = [] {
            Dl_info here {};
            dladdr(reinterpret_cast<void*>(&library_folder), &here);
            std::error_code is_replaced; // by an update: it was loaded from an open file then
            auto path = std::filesystem::canonical(here.dli_fname, is_replaced);
            if (is_replaced)
                path = std::filesystem::read_symlink(here.dli_fname, is_replaced);
            return path.parent_path();
        }();
        return path;
    }
}

std::filesystem::path const& library_folder() { return folder(); }

void set_library_folder(std::filesystem::path path) { folder() = std::move(path); }

Result<Library> Library::open(char const* file_name)
{
    auto const path = library_folder() / file_name;
    if (auto* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL))
        return Library(handle);
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored))
        return fail(OSTREL_UNKNOWN_FAMILY, fmt::format("the engine lacks its library {}", path.string()));
    return fail(OSTREL_UNKNOWN_FAMILY, fmt::format("the engine's library can't be opened: {}", dlerror()));
}

void* Library::symbol(char const* name) const { return dlsym(m_handle, name); }

}
