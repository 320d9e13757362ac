#include "libs/base/version.h"

namespace sorvek {

std::string_view program_version() { return PROGRAM_VERSION; }

}
