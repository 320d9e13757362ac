#include "src/reader/reader_records.h"

namespace sorvek {

template<>
Type const& type_of<ReaderState>()
{
    static constexpr EnumName names[] = {
        { "stopped", ReaderState::Stopped },
        { "loading", ReaderState::Loading },
        { "playing", ReaderState::Playing },
        { "paused", ReaderState::Paused },
    };
    static constexpr Type type = enumeration<ReaderState>("ReaderState", "", names);
    return type;
}

template<>
Type const& type_of<ReaderStatus>()
{
    static constexpr Field fields[] = {
        field<&ReaderStatus::state>("state", ""),
        field<&ReaderStatus::sentence>("sentence", "", Field::Secret),
        field<&ReaderStatus::index>("index", ""),
        field<&ReaderStatus::total>("total", ""),
        field<&ReaderStatus::speed>("speed", ""),
    };
    static constexpr Type type = record<ReaderStatus>("ReaderStatus", "", fields);
    return type;
}

template<>
Type const& type_of<ReaderAction>()
{
    static constexpr EnumName names[] = {
        { "toggle", ReaderAction::Toggle },
        { "previous", ReaderAction::Previous },
        { "next", ReaderAction::Next },
        { "slower", ReaderAction::Slower },
        { "faster", ReaderAction::Faster },
        { "stop", ReaderAction::Stop },
    };
    static constexpr Type type = enumeration<ReaderAction>("ReaderAction", "", names);
    return type;
}

template<>
Type const& type_of<VoiceDownloadStatus>()
{
    using Status = VoiceDownloadStatus;
    static constexpr Field fields[] = {
        field<&Status::installed>("installed", ""),
        field<&Status::downloading>("downloading", ""),
        field<&Status::received>("received", ""),
        field<&Status::total>("total", ""),
        field<&Status::error>("error", ""),
    };
    static constexpr Type type
        = record<Status>("VoiceDownloadStatus", "Where the voices stand, for the settings page.", fields);
    return type;
}

}
