#include "libs/audio_io/sample_format.h"

#include <utility>

namespace sorvek::audio_io {

namespace {
    struct Description {
        std::string_view name;
        std::size_t size;
    };

    Description description_of(SampleFormat format)
    {
        switch (format) {
        case SampleFormat::I8:
            return { "I8", 1 };
        case SampleFormat::I16:
            return { "I16", 2 };
        case SampleFormat::I24:
            return { "I24", 4 };
        case SampleFormat::I32:
            return { "I32", 4 };
        case SampleFormat::I64:
            return { "I64", 8 };
        case SampleFormat::U8:
            return { "U8", 1 };
        case SampleFormat::U16:
            return { "U16", 2 };
        case SampleFormat::U24:
            return { "U24", 4 };
        case SampleFormat::U32:
            return { "U32", 4 };
        case SampleFormat::U64:
            return { "U64", 8 };
        case SampleFormat::F32:
            return { "F32", 4 };
        case SampleFormat::F64:
            return { "F64", 8 };
        case SampleFormat::DsdU8:
            return { "DsdU8", 1 };
        case SampleFormat::DsdU16:
            return { "DsdU16", 2 };
        case SampleFormat::DsdU32:
            return { "DsdU32", 4 };
        }
        std::unreachable();
    }
}

std::size_t sample_size(SampleFormat format) { return description_of(format).size; }
std::string_view sample_format_name(SampleFormat format) { return description_of(format).name; }

}
