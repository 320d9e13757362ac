#pragma once
#include "src/transcription/transcription_manager.h"

namespace sorvek {

// Answers requests as the engine's thread does, with what a test puts in.
class StandInEngine {
public:
    std::function<EngineResponse<LoadedInfo>(ModelLoadSpec const&)> on_load = [](auto&) { return LoadedInfo {}; };
    std::function<EngineResponse<Transcript>(engine_request::Transcribe const&)> on_run
        = [](auto&) { return transcript("text"); };

    std::shared_ptr<EngineShared> shared = std::make_shared<EngineShared>();

    static Transcript transcript(std::string text)
    {
        Transcript transcript;
        transcript.text = std::move(text);
        return transcript;
    }

    SpeechEngine start()
    {
        auto [requests, received] = make_channel<EngineRequest>();
        m_thread = *start_thread("stand-in", [this, received = std::move(received)](auto) mutable {
            while (auto request = received.receive())
                std::visit([this](auto& request) { serve(request); }, *request);
        });
        return { shared, std::move(requests) };
    }

private:
    void serve(engine_request::LoadModel& request)
    {
        auto const generation = shared->load_generation.load();
        auto const loaded = on_load(request.spec);
        if (std::lock_guard const lock { shared->loaded_mutex }; loaded && generation == shared->load_generation)
            shared->loaded = *loaded;
        request.reply(loaded);
    }
    void serve(engine_request::UnloadModel& request) { request.reply(true); }
    void serve(engine_request::Transcribe& request)
    {
        if (request.generation == shared->cancel_generation)
            request.reply(on_run(request));
        else
            request.reply(std::unexpected(EngineError::cancelled()));
    }
    void serve(auto&) { } // Nobody streams.

    Thread m_thread;
};

}
