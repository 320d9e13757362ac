#include "src/engine_supervisor/protocol.h"

#include "libs/base/text.h"

namespace sorvek {

namespace {

    bool read_path(ValueReader& reader, Json const& value, std::string& into)
    {
        return value.text() ? reader.read(value, into) : reader.invalid_type(value, "path string");
    }

    constexpr auto whole = Type::ShortArray::Fails;

}

// ---- Requests ----

template<>
Type const& type_of<request::Hello>()
{
    static constexpr Field fields[] = { field<&request::Hello::list_devices>("list_devices", Field::Required) };
    static constexpr Type type = record<request::Hello>("Hello", "", fields, whole);
    return type;
}

template<>
Type const& type_of<request::Load>()
{
    static constexpr Field fields[] = {
        field<&request::Load::path>("path", Field::Required).read_by<read_path>(),
        field<&request::Load::backend>("backend", Field::Required),
        field<&request::Load::device>("device", Field::Required),
    };
    static constexpr Type type = record<request::Load>("Load", "", fields, whole);
    return type;
}

template<>
Type const& type_of<request::Run>()
{
    static constexpr Field fields[] = { field<&request::Run::options>("options", Field::Required) };
    static constexpr Type type = record<request::Run>("Run", "", fields, whole);
    return type;
}

template<>
Type const& type_of<request::StreamBegin>()
{
    static constexpr Field fields[] = {
        field<&request::StreamBegin::run>("run", Field::Required),
        field<&request::StreamBegin::stream>("stream", Field::Required),
    };
    static constexpr Type type = record<request::StreamBegin>("StreamBegin", "", fields, whole);
    return type;
}

template<>
Type const& type_of<request::Finalize>()
{
    static constexpr Field fields[] = { field<&request::Finalize::want_language>("want_language", Field::Required) };
    static constexpr Type type = record<request::Finalize>("Finalize", "", fields, whole);
    return type;
}

template<>
Type const& type_of<Request>()
{
    static constexpr Variant variants[] = {
        variant_with_fields<Request, request::Hello>("Hello"),
        variant_with_fields<Request, request::Load>("Load"),
        variant_with_fields<Request, request::Run>("Run"),
        variant_with_fields<Request, request::StreamBegin>("StreamBegin"),
        variant<Request, request::Feed>("Feed"),
        variant_with_fields<Request, request::Finalize>("Finalize"),
        variant<Request, request::StreamReset>("StreamReset"),
    };
    static constexpr Type type = union_type<Request>("Request", "", variants);
    return type;
}

// ---- Responses ----

template<>
Type const& type_of<response::Hello>()
{
    static constexpr Field fields[] = { field<&response::Hello::devices>("devices") };
    static constexpr Type type = record<response::Hello>("Hello", "", fields, whole);
    return type;
}

template<>
Type const& type_of<response::Fed>()
{
    static constexpr Field fields[] = {
        field<&response::Fed::update>("update", Field::Required),
        field<&response::Fed::text>("text"),
    };
    static constexpr Type type = record<response::Fed>("Fed", "", fields, whole);
    return type;
}

template<>
Type const& type_of<response::Finalized>()
{
    static constexpr Field fields[] = {
        field<&response::Finalized::update>("update", Field::Required),
        field<&response::Finalized::text>("text", Field::Required),
        field<&response::Finalized::language>("language"),
    };
    static constexpr Type type = record<response::Finalized>("Finalized", "", fields, whole);
    return type;
}

template<>
Type const& type_of<Response>()
{
    static constexpr Variant variants[] = {
        variant_with_fields<Response, response::Hello>("Hello"),
        variant<Response, LoadedInfo>("Loaded"),
        variant<Response, Transcript>("Transcript"),
        variant_with_fields<Response, response::Fed>("Fed"),
        variant_with_fields<Response, response::Finalized>("Finalized"),
        variant<Response, response::Ok>("Ok"),
        variant<Response, &response::Error::text>("Error"),
        variant<Response, &response::BackendError::text>("BackendError"),
    };
    static constexpr Type type = union_type<Response>("Response", "", variants);
    return type;
}

Result<Frame> encode_request(Request const& request, SharedSamples samples)
{
    // It would arrive with other bytes, and name another file or none.
    auto const* const load = std::get_if<request::Load>(&request);
    if (load && !is_valid_utf8(load->path))
        return fail(Error::Kind::Malformed, "path contains invalid UTF-8 characters");
    return encode_frame(json_text(request), std::move(samples));
}

}
