#include "libs/platform/module.h"

#include "libs/platform/folders.h"

#include <dlfcn.h>

namespace sorvek {

Result<void*> module_function(std::string const& module, char const* function)
{
    auto const path = executable_folder() / ("sorvek-" + module + ".so");
    auto* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto* const address = library ? dlsym(library, function) : nullptr;
    if (!address)
        return fail(Error::Kind::Unavailable, dlerror());
    return address;
}

}
