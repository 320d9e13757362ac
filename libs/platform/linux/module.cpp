#include "libs/platform/module.h"

#include "libs/base/file.h"
#include "libs/platform/folders.h"

#include <map>

#include <dlfcn.h>
#include <fcntl.h>
#include <fmt/format.h>

namespace sorvek {

static std::map<std::string, FileDescriptor> open_modules()
{
    std::map<std::string, FileDescriptor> modules;
    auto const folder = executable_folder();
    for (auto const& name : list_folder(folder).value_or(std::vector<std::string> {}))
        if (name.starts_with("sorvek-") && name.ends_with(".so"))
            modules.emplace(name, FileDescriptor { ::open((folder / name).c_str(), O_PATH | O_CLOEXEC) });
    return modules;
}

Result<void*> module_function(std::string const& module, char const* function)
{
    // An update may replace the files while the program runs. What comes in their place needn't fit it, and half a file
    // would end it. So it stays with those that were there when it needed the first one.
    static auto const modules = open_modules();
    auto const name = "sorvek-" + module + ".so";
    auto path = executable_folder() / name;
    if (auto const own = modules.find(name); own != modules.end() && own->second) {
        auto const opened = fmt::format("/proc/self/fd/{}", own->second.get());
        if (std::error_code error; !equivalent(path, opened, error))
            path = opened;
    }
    auto* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto* const address = library ? dlsym(library, function) : nullptr;
    if (!address)
        return fail(Error::Kind::Unavailable, dlerror());
    return address;
}

}
