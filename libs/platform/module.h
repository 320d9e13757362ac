#pragma once
#include "libs/base/error.h"

#include <string>

namespace sorvek {

// A function of one of the modules that lie beside the program: "sorvek-sound.so" for the name "sound". They hold what
// few runs need and takes long to load. A module has to do without the program's libraries, and is never unloaded.
Result<void*> module_function(std::string const& module, char const* function);

}
