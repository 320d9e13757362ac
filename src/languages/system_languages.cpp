#include "src/languages/system_languages.h"

#include "libs/platform/languages.h"

namespace sorvek {

SystemLanguages const& system_languages()
{
    static SystemLanguages const languages = [] {
        SystemLanguages found { preferred_languages(), {} };
        // The system has one list for both purposes.
        if (found.languages.empty())
            found.note = "Windows listed no preferred languages; using the display languages";
        return found;
    }();
    return languages;
}

}
