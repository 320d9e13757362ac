#include "libs/shell/dialogs.h"

namespace sorvek {

template<>
Type const& type_of<FileFilter>()
{
    static constexpr Field fields[] = {
        field<&FileFilter::name>("name", Field::Required),
        field<&FileFilter::extensions>("extensions", Field::Required),
    };
    static constexpr Type type = record<FileFilter>("FileFilter", "", fields);
    return type;
}

}
