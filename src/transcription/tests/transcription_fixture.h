#pragma once
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "src/desktop/notices.h"
#include "src/models/model_events.h"
#include "src/models/model_manager.h"
#include "src/models/tests/gguf_file.h"
#include "src/transcription/tests/stand_in_engine.h"

#include <gtest/gtest.h>

namespace sorvek {

// A transcriber between two models and an engine that the test steers.
class Transcription : public testing::Test {
protected:
    Transcription()
    {
        shell.manage(fake_settings_store());
        shell.manage(std::make_shared<NoticeStore>());
        for (auto const* name : { "first.gguf", "second.gguf" })
            GgufFile::whisper().write(folders.models_dir / name);
        choose("first");
        auto const models = *ModelManager::create(shell, ModelManager::Selection::Stored, folders);
        model = LoadedModel::create(shell, models, engine.start()).value();
        transcriber = std::make_shared<Transcriber>(shell, models, model);
    }

    void change(std::move_only_function<void(AppSettings&)> change) { update_settings(shell, std::move(change)); }
    void choose(std::string id)
    {
        change([&](AppSettings& settings) { settings.selected_model = id; });
    }

    // The text, or why there is none.
    std::string transcribe(double seconds = 1)
    {
        auto const samples = std::make_shared<std::vector<float>>(static_cast<std::size_t>(seconds * 16'000));
        auto const output = transcriber->transcribe_samples(Clock::now(), samples);
        return output ? output->text : output.error().message;
    }

    // What the pages were told. Ends the shell.
    std::vector<std::string> events()
    {
        std::vector<std::string> events;
        auto const listener = shell.listen("model-state-changed", [&](std::string const& json) {
            auto const event = *parse_json<ModelStateEvent>(json);
            events.emplace_back(enum_name(event.event_type));
            for (auto const& detail : { event.model_id, event.error })
                if (detail)
                    events.back() += " " + *detail;
        });
        shell.run([&] { shell.request_exit(0); });
        return events;
    }

    FakeUserFolders const user;
    ModelFolders const folders { user.path() / "models", user.path() / "resources", {} };
    Shell shell;
    StandInEngine engine;
    std::shared_ptr<LoadedModel> model;
    std::shared_ptr<Transcriber> transcriber;
};

}
