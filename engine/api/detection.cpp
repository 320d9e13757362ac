// Finding voices, and telling languages apart.
#include "engine/api/call.h"
#include "engine/api/options.h"
#include "engine/api/records.h"
#include <algorithm>
#include <cmath>

using namespace ostrel;

struct ostrel_vad_session {
    struct Segment {
        std::int64_t t0_ms;
        std::int64_t t1_ms;
    };
    ostrel_model& model;
    VoiceActivity::Memory memory {};
    std::int64_t n_frames = 0; // since the stream began
    // Of the last feed:
    std::vector<float> probabilities {};
    std::vector<Segment> segments {};
};

struct ostrel_langid_session {
    ostrel_model& model;
    LanguageId::Answer answer {};
};

namespace {

constexpr float voice_threshold = 0.5f;
constexpr std::int64_t frame_ms = VoiceActivity::frame_length * 1000 / VoiceActivity::sample_rate;

// Checks a session's arguments and makes the session on a model that holds a Kind.
template<typename Kind, typename Params, typename Session>
ostrel_status open_session(ostrel_model* model, Params const* params, Session** place)
{
    return call([&]() -> Result<> {
        if (!model || !place)
            return fail(OSTREL_INVALID_ARGUMENT);
        *place = nullptr;
        if (auto const checked = check_record(params); !checked)
            return checked;
        if (auto const checked = check_threads(params->n_threads); !checked)
            return checked;
        if (!std::holds_alternative<Kind>(model->model))
            return fail(OSTREL_WRONG_MODEL_KIND);
        *place = new Session { *model };
        return {};
    });
}

}

ostrel_status ostrel_vad_get_info(ostrel_model const* model, ostrel_vad_info* info)
{
    return call([&]() -> Result<> {
        if (!model)
            return fail(OSTREL_INVALID_ARGUMENT);
        if (auto const checked = check_record(info); !checked)
            return checked;
        if (!std::holds_alternative<VoiceActivity>(model->model))
            return fail(OSTREL_WRONG_MODEL_KIND);
        info->sample_rate = VoiceActivity::sample_rate;
        info->frame_length = VoiceActivity::frame_length;
        return {};
    });
}

ostrel_status ostrel_vad_session_init(
    ostrel_model* model, ostrel_vad_session_params const* params, ostrel_vad_session** place)
{
    return open_session<VoiceActivity>(model, params, place);
}

void ostrel_vad_session_free(ostrel_vad_session* session) { delete session; }

ostrel_status ostrel_vad_stream_feed(ostrel_vad_session* session, float const* samples, int32_t n_samples)
{
    return call([&]() -> Result<> {
        constexpr auto frame_length = static_cast<std::int32_t>(VoiceActivity::frame_length);
        if (!session || n_samples < 0 || (!samples && n_samples > 0) || n_samples % frame_length != 0)
            return fail(OSTREL_INVALID_ARGUMENT);
        session->probabilities.clear();
        session->segments.clear();
        auto const outcome = apply_test_rule("vad", place_of(*session->model.device));
        if (outcome == TestOutcome::BackendError)
            return fail(OSTREL_BACKEND_ERROR);
        if (outcome == TestOutcome::Error)
            return fail(OSTREL_INTERNAL_ERROR);

        auto& voices = std::get<VoiceActivity>(session->model.model);
        for (std::int32_t i = 0; i < n_samples; i += frame_length, ++session->n_frames) {
            // A sample that is no number would stay in the model's memory for ever.
            std::array<float, VoiceActivity::frame_length> frame;
            std::transform(samples + i, samples + i + frame_length, frame.begin(),
                [](float s) { return std::isfinite(s) ? std::clamp(s, -1.f, 1.f) : 0; });
            auto const probability
                = outcome == TestOutcome::Silent ? Result<float>(0) : voices.probability(session->memory, frame);
            if (!probability)
                return std::unexpected(probability.error());
            bool const follows = !session->probabilities.empty() && session->probabilities.back() >= voice_threshold;
            session->probabilities.push_back(*probability);
            if (*probability < voice_threshold)
                continue;
            auto const start = session->n_frames * frame_ms;
            if (!follows)
                session->segments.push_back({ start, 0 });
            session->segments.back().t1_ms = start + frame_ms;
        }
        return {};
    });
}

ostrel_status ostrel_vad_stream_reset(ostrel_vad_session* session)
{
    return call([&]() -> Result<> {
        if (!session)
            return fail(OSTREL_INVALID_ARGUMENT);
        session->memory = {};
        session->n_frames = 0;
        session->probabilities.clear();
        session->segments.clear();
        return {};
    });
}

ostrel_status ostrel_vad_get_result(ostrel_vad_session const* session, ostrel_vad_result* result)
{
    return call([&]() -> Result<> {
        if (auto const checked = check_record(result); !checked)
            return checked;
        result->n_probs = static_cast<std::int32_t>(session->probabilities.size());
        result->n_segments = static_cast<std::int32_t>(session->segments.size());
        return {};
    });
}

float const* ostrel_vad_probs(ostrel_vad_session const* session) { return session->probabilities.data(); }

ostrel_status ostrel_vad_get_segment(ostrel_vad_session const* session, int32_t index, ostrel_vad_segment* segment)
{
    return call([&]() -> Result<> {
        if (auto const checked = check_record(segment); !checked)
            return checked;
        if (index < 0 || static_cast<std::size_t>(index) >= session->segments.size())
            return fail(OSTREL_INVALID_ARGUMENT);
        segment->t0_ms = session->segments[static_cast<std::size_t>(index)].t0_ms;
        segment->t1_ms = session->segments[static_cast<std::size_t>(index)].t1_ms;
        return {};
    });
}

ostrel_status ostrel_langid_session_init(
    ostrel_model* model, ostrel_langid_session_params const* params, ostrel_langid_session** place)
{
    return open_session<LanguageId>(model, params, place);
}

void ostrel_langid_session_free(ostrel_langid_session* session) { delete session; }

ostrel_status ostrel_langid_run(
    ostrel_langid_session* session, float const* samples, int32_t n_samples, ostrel_langid_params const* params)
{
    return call([&]() -> Result<> {
        if (!session || n_samples < 0 || (!samples && n_samples > 0))
            return fail(OSTREL_INVALID_ARGUMENT);
        if (auto const checked = check_record(params); !checked)
            return checked;
        if (params->allowed ? params->n_allowed <= 0 : params->n_allowed != 0)
            return fail(OSTREL_INVALID_ARGUMENT);
        session->answer = {};
        if (n_samples == 0)
            return fail(OSTREL_INPUT_TOO_SHORT);
        std::vector<std::string> const allowed(params->allowed, params->allowed + params->n_allowed);
        auto answer = std::get<LanguageId>(session->model.model)
                          .identify({ samples, static_cast<std::size_t>(n_samples) }, allowed);
        if (!answer)
            return std::unexpected(std::move(answer.error()));
        session->answer = std::move(*answer);
        return {};
    });
}

ostrel_status ostrel_langid_get_result(ostrel_langid_session const* session, ostrel_langid_result* result)
{
    return call([&]() -> Result<> {
        if (auto const checked = check_record(result); !checked)
            return checked;
        result->n_candidates = static_cast<std::int32_t>(session->answer.candidates.size());
        result->allowed_mass = session->answer.allowed_mass;
        return {};
    });
}

ostrel_status ostrel_langid_get_candidate(
    ostrel_langid_session const* session, int32_t index, ostrel_langid_candidate* record)
{
    return call([&]() -> Result<> {
        if (auto const checked = check_record(record); !checked)
            return checked;
        if (index < 0 || static_cast<std::size_t>(index) >= session->answer.candidates.size())
            return fail(OSTREL_INVALID_ARGUMENT);
        auto const& candidate = session->answer.candidates[static_cast<std::size_t>(index)];
        record->p = candidate.p;
        record->label = std::get<LanguageId>(session->model.model).label(candidate.id).c_str();
        record->id = candidate.id;
        return {};
    });
}
