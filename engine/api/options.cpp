#include "engine/api/options.h"
#include "engine/api/records.h"
#include <algorithm>

namespace ostrel {

namespace {

    // An option and whether it asks for something that can't be had.
    struct Wish {
        char const* name;
        bool is_beyond;
    };

    Result<> refuse_first(std::initializer_list<Wish> wishes)
    {
        auto const* const beyond = std::ranges::find_if(wishes, &Wish::is_beyond);
        if (beyond != wishes.end())
            return fail(
                OSTREL_UNSUPPORTED_OPTION, std::string("the model can't do what is asked for as ") + beyond->name);
        return {};
    }

    bool is_one_of_three(std::int32_t choice) { return choice >= 0 && choice <= 2; }

    // How the model decodes is settled, by long trials: of these options only the prompt is left.
    Result<> check_whisper(ostrel_whisper_run_ext const& asked)
    {
        ostrel_whisper_run_ext usual;
        ostrel_whisper_run_ext_init(&usual);
        auto const differs = [&](auto field) { return asked.*field != usual.*field; };
        using Options = ostrel_whisper_run_ext;
        return refuse_first({
            { "condition_on_prev_tokens", differs(&Options::condition_on_prev_tokens) },
            { "max_prev_context_tokens", differs(&Options::max_prev_context_tokens) },
            { "temperature", differs(&Options::temperature) },
            { "temperature_inc", differs(&Options::temperature_inc) },
            { "compression_ratio_thold", differs(&Options::compression_ratio_thold) },
            { "logprob_thold", differs(&Options::logprob_thold) },
            { "no_speech_thold", differs(&Options::no_speech_thold) },
            { "seed", differs(&Options::seed) },
            { "max_initial_timestamp", differs(&Options::max_initial_timestamp) },
        });
    }

}

Result<RunOptions> read_run_params(ostrel_model const& model, ostrel_run_params const* params)
{
    if (auto const checked = check_record(params); !checked)
        return std::unexpected(checked.error());
    if (!is_one_of_three(params->task) || !is_one_of_three(params->pnc) || !is_one_of_three(params->itn)
        || !is_one_of_three(params->diarize) || !is_one_of_three(params->transcript_style)
        || params->timestamps < OSTREL_TIMESTAMPS_NONE || params->timestamps > OSTREL_TIMESTAMPS_TOKEN
        || params->n_vocabulary < 0 || (!params->vocabulary && params->n_vocabulary > 0) || params->n_languages < 0
        || (!params->languages && params->n_languages > 0))
        return fail(OSTREL_INVALID_ARGUMENT);

    bool const translates = params->task == OSTREL_TASK_TRANSLATE;
    if (params->task == OSTREL_TASK_INSTRUCT || (translates && !model.translate))
        return fail(OSTREL_UNSUPPORTED_TASK);
    std::vector<std::string> languages(params->languages, params->languages + params->n_languages);
    auto const is_known = [&](char const* language) { return !language || model.languages.contains(language); };
    if (!is_known(params->language) || !is_known(params->language_before)
        || !std::ranges::all_of(languages, [&](auto const& language) { return model.languages.contains(language); })
        || (translates && params->target_language && !model.translate_targets.contains(params->target_language)))
        return fail(OSTREL_UNSUPPORTED_LANGUAGE);

    // The models write punctuation, capitals and figures by themselves, and times for whole segments.
    auto const refused = refuse_first({
        { "pnc", params->pnc == OSTREL_OFF },
        { "itn", params->itn == OSTREL_OFF },
        { "diarize", params->diarize == OSTREL_ON },
        { "transcript_style", params->transcript_style != OSTREL_STYLE_DEFAULT },
        { "timestamps", params->timestamps > OSTREL_TIMESTAMPS_SEGMENT },
        { "keep_special_tags", params->keep_special_tags != 0 },
        { "spec_k_drafts", params->spec_k_drafts > 0 },
        { "vocabulary", params->n_vocabulary > 0 && !model.vocabulary },
        { "prompt", params->prompt && !model.initial_prompt },
        { "prefix", params->prefix != nullptr },
    });
    if (!refused)
        return std::unexpected(refused.error());

    RunOptions options { .languages = std::move(languages),
        .only_these_languages = params->only_these_languages != 0,
        .translate = translates };
    if (params->language)
        options.language = params->language;
    if (params->language_before)
        options.language_before = params->language_before;
    options.vocabulary.assign(params->vocabulary, params->vocabulary + params->n_vocabulary);
    if (params->prompt)
        options.prompt = params->prompt;
    if (params->family) {
        auto const* const whisper = static_cast<ostrel_whisper_run_ext const*>(params->family);
        if (model.arch != "whisper" || !check_record(whisper))
            return fail(OSTREL_OTHER_FAMILY);
        if (auto const checked = check_whisper(*whisper); !checked)
            return std::unexpected(checked.error());
        if (whisper->initial_prompt)
            options.prompt = whisper->initial_prompt;
    }
    return options;
}

Result<LiveOptions> read_stream_params(
    ostrel_model const& model, ostrel_run_params const* run_params, ostrel_stream_params const* params)
{
    auto run = read_run_params(model, run_params);
    if (!run)
        return std::unexpected(std::move(run.error()));
    if (auto const checked = check_record(params); !checked)
        return std::unexpected(checked.error());
    if (!is_one_of_three(params->commit_policy) || params->stable_prefix_agreement_n < 0)
        return fail(OSTREL_INVALID_ARGUMENT);
    if (params->family)
        return fail(OSTREL_OTHER_FAMILY);
    // How many hearings have to agree is part of how live text was tuned.
    if (auto const refused = refuse_first({ { "stable_prefix_agreement_n", params->stable_prefix_agreement_n != 0 } });
        !refused)
        return std::unexpected(refused.error());
    return LiveOptions { std::move(*run), params->commit_policy == OSTREL_COMMIT_ON_FINALIZE };
}

Result<> check_threads(std::int32_t n_threads)
{
    if (n_threads < 0)
        return fail(OSTREL_INVALID_ARGUMENT);
    return refuse_first({ { "n_threads", n_threads != 0 } });
}

}
