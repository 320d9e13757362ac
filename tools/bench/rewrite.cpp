#include "libs/base/child.h"
#include "libs/platform/fake/store_file.h"
#include "libs/platform/fake/user_folders.h"
#include "libs/platform/http.h"
#include "libs/shell/shell.h"
#include "src/dictation/transcription_hook.h"
#include "src/post_processing/post_processing.h"
#include "tools/bench/compare.h"

#include <unistd.h>

namespace sorvek {

namespace {
    using namespace std::chrono_literals;

    // tests/with_language_model, and settings that use it.
    struct LanguageModel {
        explicit LanguageModel(std::string const& model)
        {
            m_input = m_server.take_input();
            auto const output = m_server.take_output();
            for (char c = 0; read(output.get(), &c, 1) == 1 && c != '\n';)
                url += c;
            shell.manage(fake_settings_store());
            update_settings(shell, [&](AppSettings& settings) {
                for (auto& provider : settings.post_process_providers)
                    provider.base_url = url;
                settings.post_process_provider_id = "custom";
                settings.post_process_models["custom"] = model;
                settings.post_process_selected_prompt_id = settings.post_process_prompts.front().id;
            });
        }

        std::string url;
        Shell shell;

    private:
        Child m_server = Child::start("tests/with_language_model", { "sh", "-c", "echo $LLM_URL; exec cat" },
            { .input = ChildOptions::Stream::Pipe, .output = ChildOptions::Stream::Pipe })
                             .value();
        FileDescriptor m_input; // Its end is the server's.
    };

    // How long `work` goes on after a stop that comes once it waits.
    double seconds_to_stop(std::function<void(std::stop_token)> const& work)
    {
        std::stop_source stop;
        std::jthread worker { [&] { work(stop.get_token()); } };
        std::this_thread::sleep_for(300ms);
        auto const start = Clock::now();
        stop.request_stop();
        worker.join();
        return std::chrono::duration<double>(Clock::now() - start).count();
    }
}

// A text rewritten by a language model that answers at once, beside a bare request to it. Aim: "more_ms" under 2.
static void rewrite(benchmark::State& state)
{
    LanguageModel model { "upper" };
    std::string const body
        = R"({"model":"upper","messages":[{"role":"user","content":"<transcript>text</transcript>"}]})";
    std::chrono::duration<double> more {};
    for (auto _ : state) {
        auto const start = Clock::now();
        if (post_process_with_timeout(model.shell, "text", true, {}).text != "TEXT")
            return state.SkipWithError("not rewritten");
        auto const middle = Clock::now();
        (void)http_text({ .url = model.url + "/chat/completions",
                            .headers = { "Content-Type: application/json" },
                            .body = body,
                            .use_proxy = false },
            1 << 20, {});
        more += (middle - start) - (Clock::now() - middle);
        state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
    }
    state.counters["more_ms"] = benchmark::Counter(more.count() * 1000, benchmark::Counter::kAvgIterations);
}
BENCHMARK(rewrite)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(100);

// From a cancel to the end of a request that nobody answers. Aim: under 25 ms.
static void rewrite_cancel(benchmark::State& state)
{
    LanguageModel model { "hang" };
    for (auto _ : state)
        state.SetIterationTime(
            seconds_to_stop([&](auto stop) { post_process_with_timeout(model.shell, "text", true, std::move(stop)); }));
}
BENCHMARK(rewrite_cancel)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(5);

// The same for a program of the user's that hangs.
static void rewrite_hook_cancel(benchmark::State& state)
{
    FakeUserFolders const user;
    auto const hook = *data_folder() / "hooks" / "transcription";
    std::filesystem::create_directories(hook.parent_path());
    write_file(hook, "#!/bin/sh\nexec sleep 60\n", 0755).value();
    Shell shell;
    for (auto _ : state)
        state.SetIterationTime(seconds_to_stop([&](auto const& stop) {
            benchmark::DoNotOptimize(apply_transcription_hook("text", find_transcription_hook(shell), stop));
        }));
}
BENCHMARK(rewrite_hook_cancel)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(5);

}
