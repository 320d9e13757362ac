#pragma once
#include "libs/engine_binding/records.h"
#include "src/engine_supervisor/frames.h"

// The messages between the application and its worker process. Each request has exactly one response, in order.
namespace sorvek {

namespace request {
    struct Hello {
        bool list_devices = false;
    };
    struct Load {
        std::string path;
        EngineBackend backend = EngineBackend::Auto;
        DeviceSelector device;
    };
    struct Run { // with all the audio of the run
        RunOptions options;
    };
    struct StreamBegin {
        RunOptions run;
        StreamOptions stream;
    };
    struct Feed { }; // with the next piece of audio
    struct Finalize {
        bool want_language = false;
    };
    struct StreamReset { };
}
using Request = std::variant<request::Hello, request::Load, request::Run, request::StreamBegin, request::Feed,
    request::Finalize, request::StreamReset>;

namespace response {
    struct Hello {
        std::optional<std::vector<DeviceInfo>> devices;
    };
    struct Fed {
        StreamUpdate update;
        std::optional<StreamText> text;
    };
    struct Finalized {
        StreamUpdate update;
        StreamText text;
        std::optional<std::string> language;
    };
    struct Ok { };
    struct Error {
        std::string text;
    };
    struct BackendError { // The engine's compute device failed: another worker may do better.
        std::string text;
    };
}
using Response = std::variant<response::Hello, LoadedInfo, Transcript, response::Fed, response::Finalized, response::Ok,
    response::Error, response::BackendError>;

template<>
Type const& type_of<Request>();
template<>
Type const& type_of<Response>();

// Fails for what can't travel: a model's path that is no valid text, or too much audio.
Result<Frame> encode_request(Request const&, SharedSamples samples = {});

}
